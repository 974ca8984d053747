import { createRenderEffect, type JSX, splitProps } from 'solid-js'

interface FieldProps extends Omit<JSX.InputHTMLAttributes<HTMLInputElement>, 'onInput'> {
  label: string
  value: string
  onInput: (value: string) => void
}

/** An input under its label. */
export function Field(props: FieldProps) {
  const [own, rest] = splitProps(props, ['label', 'value', 'onInput'])
  // The browser hides blanks around an e-mail address from the page. Writing back what it tells would move the
  // cursor while the user types.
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
