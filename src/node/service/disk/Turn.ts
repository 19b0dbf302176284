/**
 * Nobody else changes places in the drive folder now. `inTurn` alone gives it. Whoever needs it to be so takes it as an argument, and can be
 * called in a turn; all others may wait for one of their own, and would do so for ever.
 */
export class Turn {
  protected readonly isHeld = true;
}
