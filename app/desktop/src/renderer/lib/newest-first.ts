/** Sorts texts in descending order: the newest time or the greatest id first. */
export const compareTextDesc = (left: string | undefined, right: string | undefined): number =>
  (right ?? '').localeCompare(left ?? '')

/** Sorts records by creation time, newest first. Records of the same time are sorted by id, so their order never
 * changes. */
export const compareCreatedDesc = (
  left: { id: string; createdAt?: string },
  right: { id: string; createdAt?: string },
): number => compareTextDesc(left.createdAt, right.createdAt) || compareTextDesc(left.id, right.id)
