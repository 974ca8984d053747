import type { Page } from 'playwright-core'

/** Answers what the page asks, with the button of this name. */
export const answer = (page: Page, button: string): Promise<void> =>
  page.getByRole('alertdialog').getByRole('button', { name: button, exact: true }).click()
