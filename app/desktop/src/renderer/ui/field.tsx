import { type JSX, splitProps } from 'solid-js'

interface FieldProps extends Omit<JSX.InputHTMLAttributes<HTMLInputElement>, 'onInput'> {
  label: string
  value: string
  onInput: (value: string) => void
}

/** An input under its label. */
export function Field(props: FieldProps) {
  const [own, input] = splitProps(props, ['label', 'onInput'])
  return (
    <label class="field">
      <span class="label">{own.label}</span>
      <input {...input} class="input" onInput={(event) => own.onInput(event.currentTarget.value)} />
    </label>
  )
}
