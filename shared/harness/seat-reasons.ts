// Why an agent is in its state, where that decides what happens next. Machines tell each other these words: they stay.

// An idle agent has mostly done what it was told. These say that it has not.

/** Its last turn ended with an error of its tool, which is taken to pass by itself. */
export const SERVICE_FAILED = 'rule:service_failed'
/** A command runs in the background, and the agent goes on by itself when that ends. */
export const AWAITS_COMMAND = 'rule:awaits_command'

// An agent that waits for the operator mostly asks something. Here it is something else.

/** His text stands in its field, whatever it was at before. */
export const UNSENT_TEXT = 'unsent_text'
export const SIGNED_OUT = 'rule:signed_out'
/** Its last turn failed, and would fail again: credit is gone, or the service refuses what it is sent. */
export const FAILED_FOR_GOOD = 'rule:failed_for_good'
/** What its last turn has told of the account, the model, or what was said: it would fail again, too. */
export const NO_PLAN = 'rule:no_plan'
export const NO_MODEL = 'rule:no_model'
export const FLAGGED = 'rule:flagged'
export const ASKS_ABOUT_HOME = 'rule:home_folder_trust'
