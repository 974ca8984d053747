import { exactText } from '../../ui/exact-text.tsx'
import './file-path.css'
import { splitPath } from '@quillmere/domain/file-path'

/** The name is what counts: a long path loses the folders first. */
export function FilePath(props: { path: string }) {
  const parts = () => splitPath(props.path)
  return (
    <span class="file-path">
      <span class="cut quiet">{exactText(parts()[0])}</span>
      <span class="cut">{exactText(parts()[1])}</span>
    </span>
  )
}
