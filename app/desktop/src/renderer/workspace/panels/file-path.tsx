import './file-path.css'
import { splitPath } from '@quillmere/domain/file-path'

/** The name is what counts: a long path loses the folders first. */
export function FilePath(props: { path: string }) {
  const parts = () => splitPath(props.path)
  return (
    <span class="file-path">
      <span class="cut quiet">{parts()[0]}</span>
      <span class="cut">{parts()[1]}</span>
    </span>
  )
}
