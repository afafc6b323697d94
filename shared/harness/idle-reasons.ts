// An idle agent has mostly done what it was told. These reasons of its state say that it has not.

/** Its last turn ended because the service of its model failed, in a way that passes by itself. */
export const SERVICE_FAILED = 'rule:service_failed'
/** A command runs in the background, and the agent goes on by itself when that ends. */
export const AWAITS_COMMAND = 'rule:awaits_command'
/** This one waits for the operator: his text stands in its field, whatever it was at before. */
export const UNSENT_TEXT = 'unsent_text'
