import { markBidi } from '../../ui/mark-bidi.tsx'
import './file-path.css'
import type { GitFileStatus } from '@quillmere/domain/workspace-records'
import { splitPath } from '../../lib/path-parts.ts'

/**
 * Shows the path of a file. If the path is too long, its folders are cut off before the file name. The style of the
 * name shows the file's Git status.
 */
export function FilePath(props: { path: string; status?: GitFileStatus }) {
  const parts = () => splitPath(props.path)
  return (
    <span class="file-path">
      <span class="cut quiet">{markBidi(parts()[0])}</span>
      <span class="cut" data-status={props.status}>
        {markBidi(parts()[1])}
      </span>
    </span>
  )
}
