import { createMemo, createRoot, createSignal } from 'solid-js'
import { formatDateTime } from '../lib/time.ts'
import { currentLanguage } from '../text/t.ts'

const [today, setToday] = createSignal(new Date().toDateString())
/** A window can stay open over midnight. */
export const noticeToday = (): void => void setToday(new Date().toDateString())

/** Making one takes longer than a thousand uses, and every message of a conversation asks. */
const days = createRoot(() =>
  createMemo(() => {
    const day = { month: 'short', day: 'numeric' } as const
    return {
      ofThisYear: new Intl.DateTimeFormat(currentLanguage(), day),
      ofAnother: new Intl.DateTimeFormat(currentLanguage(), { ...day, year: 'numeric' }),
    }
  }),
)

interface MessageTimeProps {
  /** A time of day for display. */
  createdAt: string
  createdAtIso?: string
}

/** The time of day, with its day unless that is today. */
export function MessageTime(props: MessageTimeProps) {
  const day = () => {
    const date = new Date(props.createdAtIso ?? Number.NaN)
    if (Number.isNaN(date.getTime()) || date.toDateString() === today()) return ''
    const isOfThisYear = date.getFullYear() === new Date(today()).getFullYear()
    const { ofThisYear, ofAnother } = days()
    return `${(isOfThisYear ? ofThisYear : ofAnother).format(date)}, `
  }
  return (
    <time datetime={props.createdAtIso} title={props.createdAtIso && formatDateTime(props.createdAtIso)}>
      {day()}
      {props.createdAt}
    </time>
  )
}
