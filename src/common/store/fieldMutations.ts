/** The usual mutations of a module whose state begins as `defaults` says. */
export const fieldMutations = <State extends object>(defaults: () => State) => ({
  /** The payload is the field's new value. */
  field:
    <Key extends keyof State>(key: Key) =>
    (state: State, value: State[Key]): void => {
      state[key] = value;
    },
  /** The payload holds the new values of these fields; what else it holds is left out. */
  fields:
    <Key extends keyof State>(...keys: readonly Key[]) =>
    (state: State, values: Readonly<Pick<State, Key>>): void => {
      for (const key of keys) state[key] = values[key];
    },
  /** Fields that the payload lacks keep their value. */
  merge: (state: State, values?: Readonly<Partial<State>>): void => void Object.assign(state, values),
  reset: (state: State): void => void Object.assign(state, defaults()),
});
