import { keptTexts } from './kept-texts.ts'

// What was typed and not sent. It outlasts its field, since one may have to look something up first.

/** About tasks and requests. */
export const unsentWork = keptTexts('drafts')
/** What stands in the form of a machine, by its id. */
export const unsentMachine = keptTexts('machine drafts')
/** To an agent, by its key. */
export const unsentChat = keptTexts('chat drafts')
