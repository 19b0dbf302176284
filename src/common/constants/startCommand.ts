/** Names program and arguments of a start that does more than start the shell, as JSON. */
export const startCommandVariable = "NB_START_COMMAND";
