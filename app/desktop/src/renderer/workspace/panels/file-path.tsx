import './file-path.css'

/** The name is what counts: a long path loses the folders first. */
export function FilePath(props: { path: string }) {
  const nameAt = () => props.path.lastIndexOf('/') + 1
  return (
    <span class="file-path">
      <span class="cut quiet">{props.path.slice(0, nameAt())}</span>
      <span class="cut">{props.path.slice(nameAt())}</span>
    </span>
  )
}
