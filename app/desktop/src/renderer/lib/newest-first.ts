/** Texts that fall: times with the newest first, ids with the greatest first. */
export const compareTextDesc = (left: string | undefined, right: string | undefined): number =>
  (right ?? '').localeCompare(left ?? '')

/** Newest first; records of one moment by id, so that their order never changes. */
export const compareCreatedDesc = (
  left: { id: string; createdAt?: string },
  right: { id: string; createdAt?: string },
): number => compareTextDesc(left.createdAt, right.createdAt) || compareTextDesc(left.id, right.id)
