import { createTickets } from '@quillmere/domain/order'

/** For questions to the cloud whose answers may come late. Call the function when asking; what it gives back
 * says, when the answer is there, whether it still counts: no newer question was asked, and the session that
 * asked is still signed in. */
export function createQuestions(token: () => string | undefined) {
  const tickets = createTickets()
  return function ask(): () => boolean {
    const isNewest = tickets.take()
    const asked = token()
    return () => isNewest() && token() === asked
  }
}
