/** Stands in the answer to every save while the database is not where it belongs. */
export const STATE_GONE = 'nothing is saved until'
