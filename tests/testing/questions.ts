import type { Page } from 'playwright-core'

/** Clicks the button with this name in the page's confirmation dialog. */
export const answer = (page: Page, button: string): Promise<void> =>
  page.getByRole('alertdialog').getByRole('button', { name: button, exact: true }).click()
