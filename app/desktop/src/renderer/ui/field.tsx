import { createRenderEffect, type JSX, splitProps } from 'solid-js'

interface FieldProps extends Omit<JSX.InputHTMLAttributes<HTMLInputElement>, 'onInput'> {
  label: string
  value: string
  onInput: (value: string) => void
}

/** An input with its label above. */
export function Field(props: FieldProps) {
  const [own, rest] = splitProps(props, ['label', 'value', 'onInput'])
  // For an e-mail address, the browser reports the value without surrounding spaces. Writing that value back would move
  // the cursor while the user types.
  const follow = (input: HTMLInputElement) =>
    createRenderEffect(() => {
      if (input.value !== own.value) input.value = own.value
    })
  return (
    <label class="field">
      <span class="label">{own.label}</span>
      <input
        {...rest}
        ref={follow}
        class="input"
        onInput={(event) => own.onInput(event.currentTarget.value)}
      />
    </label>
  )
}
