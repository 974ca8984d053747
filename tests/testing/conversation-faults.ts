// Finds faults in a conversation of the storm test and describes each in a sentence. The prompts are numbered, and so
// are the words of their answers. This shows missing, repeated and misplaced words.

export interface Prompt {
  number: number
  /** True for a remote command (a prompt sent from another device), which the cloud delivers some time later. */
  isCommand: boolean
  words: number
  /** How long the model takes to send its answer, in seconds. */
  seconds: number
  /** Number of words that the model had sent when the turn was stopped, not counting the last moments. */
  writtenWords: number
  /** True if a Stop may have removed this prompt while it was waiting, because a newer one was waiting, too. */
  mayBeDropped?: boolean
  /** True if the turn was stopped, or if the agent was killed or lost the network. Such a prompt may have run partly or
   * not at all. */
  mayBeCut?: boolean
  /** True if the agent may have started its answer again, because it lost the network in the middle. */
  mayBeginAgain?: boolean
}

export interface Message {
  id: string
  role: string
  body: string
}

interface Conversation {
  name: string
  prompts: Prompt[]
  onDisk: Message[]
  inCloud: Message[]
  onScreen: string[]
  /** Numbers of the waiting prompts that the page shows. */
  waiting: number[]
  /** True if the Stop button is shown. */
  isBusy: boolean
}

export const promptText = (number: number, words: number, seconds: number): string =>
  `Prompt ${number}.\n@slow ${seconds}\n@say ${answerWords(number, words).join(' ')}`

/** Returns the number of the prompt at the beginning of a text. */
export const promptNumber = (text: string): number => Number(/^Prompt (\d+)\./.exec(text)?.[1])

const answerWords = (number: number, words: number) =>
  Array.from({ length: words }, (_, index) => `w${number}-${index + 1}`)

/** Compares the messages on another machine with those in the cloud: that machine must have the newest ones, without
 * gaps. */
export function faultsElsewhere(onDisk: Message[], inCloud: Message[]): string[] {
  const texts = (messages: Message[]) => messages.map(({ id, body }) => `${id}: ${body}`)
  const newest = texts(inCloud).slice(-Math.max(onDisk.length, Math.min(inCloud.length, 20)))
  const difference = firstDifference(texts(onDisk), newest)
  return difference ? [`on another machine and in the cloud: ${difference}`] : []
}

/** Returns the faults of a conversation. `runs` contains how often agents have received each prompt. */
export function faultsOf(conversation: Conversation, runs: ReadonlyMap<number, number>): string[] {
  const { name, prompts, onDisk, inCloud, onScreen, waiting, isBusy } = conversation
  const faults: string[] = []
  if (isBusy) faults.push('an agent is still at work')
  const asText = ({ id, role, body }: Message) => `${id} ${role}: ${body}`
  const difference = firstDifference(onDisk.map(asText), inCloud.map(asText))
  if (difference) faults.push(`on disk and in the cloud: ${difference}`)
  const plain = (text: string) => text.replace(/\s+/g, '')
  const stored = onDisk.map(({ body }) => plain(body))
  const unseen = firstDifference(stored, joinParts(onScreen.map(plain), stored))
  if (unseen) faults.push(`on disk and on screen: ${unseen}`)

  const said = onDisk.map(({ body }) => promptNumber(body)).filter(Boolean)
  const isTyped = (number: number) =>
    number > 0 && !prompts.some((prompt) => prompt.number === number && prompt.isCommand)
  const typed = said.filter(isTyped)
  if (typed.some((number, index) => index > 0 && number <= typed[index - 1]!))
    faults.push(`prompts stand in the order ${typed.join(', ')}`)
  for (const prompt of prompts) {
    const { number } = prompt
    const times = said.filter((other) => other === number).length
    const run = runs.get(number) ?? 0
    const places = times + waiting.filter((other) => other === number).length
    if (places > 1) faults.push(`prompt ${number} is there ${places} times`)
    if (places < 1 && !prompt.mayBeDropped) faults.push(`prompt ${number} is gone`)
    if (run > 1) faults.push(`prompt ${number} has run ${run} times`)
    if (run && !times) faults.push(`prompt ${number} has run without being in the conversation`)
    if (times) faults.push(...answerFaults(prompt, onDisk, isTyped))
  }
  return faults.map((fault) => `${name}: ${fault}`)
}

function answerFaults(
  { number, words, isCommand, ...prompt }: Prompt,
  messages: Message[],
  isTyped: (number: number) => boolean,
): string[] {
  const start = messages.findIndex(({ role, body }) => role === 'user' && promptNumber(body) === number)
  // Another machine may run a remote command at the same time, so only the next typed prompt marks the end of this
  // turn.
  const next = messages.findIndex(({ body }, index) => index > start && isTyped(promptNumber(body)))
  const turn = messages.slice(start + 1, next < 0 || isCommand ? undefined : next)
  const ofTurn = new RegExp(`\\bw${number}-(\\d+)`, 'g')
  const answers = messages.filter(({ role, body }) => role !== 'user' && body.match(ofTurn))
  if (answers.some((answer) => !turn.includes(answer)))
    return [`the answer to prompt ${number} stands elsewhere`]
  if (answers.length > 1) return [`the answer to prompt ${number} is in ${answers.length} pieces`]
  const said = [...(answers[0]?.body ?? '').matchAll(ofTurn)].map(([, place]) => Number(place))
  // If the answer was interrupted, its last word may be incomplete.
  const whole = prompt.mayBeCut && said.length > 1 ? said.slice(0, -1) : said
  // If the agent has started its answer again, the last word before the new start may be incomplete, too.
  const isNewStart = (index: number) => Boolean(prompt.mayBeginAgain) && index > 0 && whole[index] === 1
  const isInOrder = whole.every(
    (place, index) => place === (whole[index - 1] ?? 0) + 1 || isNewStart(index) || isNewStart(index + 1),
  )
  if (!isInOrder) return [`the answer to prompt ${number} reads ${said.join(' ')}`]
  if (said.length < prompt.writtenWords)
    return [`of ${prompt.writtenWords} words to prompt ${number} only ${said.length} are left`]
  if (said.at(-1) !== words && !prompt.mayBeCut)
    return [`the answer to prompt ${number} has ${said.length} of ${words} words`]
  return []
}

/** Joins messages that the screen shows in several parts, such as half an answer and, below it, the reason why it
 * ended. */
function joinParts(parts: string[], messages: string[]): string[] {
  const left = [...parts]
  const joined = messages.map((message) => {
    let text = ''
    while (left.length > 0 && message.startsWith(text + left[0])) text += left.shift()
    return text
  })
  return [...joined, ...left]
}

function firstDifference(left: string[], right: string[]): string | undefined {
  const place = left.findIndex((text, index) => text !== right[index])
  const index = place < 0 && right.length > left.length ? left.length : place
  if (index < 0) return undefined
  const shown = (text: string | undefined) =>
    text === undefined ? 'nothing' : JSON.stringify(text.slice(0, 300))
  return `message ${index + 1} of ${left.length} and ${right.length} is ${shown(left[index])} and ${shown(right[index])}`
}
