/** Returns the JavaScript that all HTML pages of a wiki include. It makes wide tables scroll, and filters worklogs by
 * team member. */
export const defaultWikiScript = (): string => `(() => {
  document.documentElement.dataset.wikiReady = 'true'

  for (const table of document.querySelectorAll('table')) {
    if (table.parentElement.classList.contains('table-scroll')) continue
    const wrapper = document.createElement('div')
    wrapper.className = 'table-scroll'
    table.replaceWith(wrapper)
    wrapper.append(table)
  }

  const userOf = (entry) => entry.dataset.worklogUser.trim()

  for (const list of document.querySelectorAll('[data-worklog-user-filter]')) {
    const scope = list.closest('[data-worklog]') ?? document
    const entries = [...scope.querySelectorAll('[data-worklog-entry][data-worklog-user]')]
    const members = new Map()
    for (const entry of entries) {
      const user = userOf(entry)
      if (user && !members.has(user)) members.set(user, (entry.dataset.worklogUserLabel ?? '').trim() || user)
    }

    const has = (value) => [...list.options].some((option) => option.value === value)
    if (!has('all')) list.prepend(new Option('All', 'all'))
    const byLabel = [...members].sort(([, left], [, right]) => left.localeCompare(right))
    for (const [user, label] of byLabel) if (!has(user)) list.append(new Option(label, user))

    const filter = () => {
      const value = list.value || 'all'
      for (const entry of entries) entry.hidden = value !== 'all' && userOf(entry) !== value
    }
    list.value = 'all'
    list.addEventListener('change', filter)
    filter()
  }
})()
`
