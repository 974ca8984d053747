import { markBidi } from '../../ui/mark-bidi.tsx'
import './file-path.css'
import type { GitFileStatus } from '@quillmere/domain/workspace-records'
import { splitPath } from '../../lib/path-parts.ts'

/** The name is what counts: a long path loses the folders first. What Git says of the file shows in the look of it. */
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
