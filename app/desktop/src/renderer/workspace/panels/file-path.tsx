import { exactText } from '../../ui/exact-text.tsx'
import './file-path.css'

/** The name is what counts: a long path loses the folders first. */
export function FilePath(props: { path: string }) {
  const nameAt = () => props.path.lastIndexOf('/') + 1
  return (
    <span class="file-path">
      <span class="cut quiet">{exactText(props.path.slice(0, nameAt()))}</span>
      <span class="cut">{exactText(props.path.slice(nameAt()))}</span>
    </span>
  )
}
