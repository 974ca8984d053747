/** Compares two texts for a descending order: the newest time or the greatest id first. */
export const compareTextDesc = (left: string | undefined, right: string | undefined): number =>
  (right ?? '').localeCompare(left ?? '')

/** Compares two records for a list with the newest first. Records created at the same time are sorted by id, so that
 * their order never changes. */
export const compareCreatedDesc = (
  left: { id: string; createdAt?: string },
  right: { id: string; createdAt?: string },
): number => compareTextDesc(left.createdAt, right.createdAt) || compareTextDesc(left.id, right.id)
