const tintCount = 6;

/** A space keeps its colour wherever it is shown, and neighbours in a list are told apart at a glance. */
export function spaceTint(spaceId: string): number {
  let sum = 0;
  for (const character of spaceId) sum = (sum * 31 + character.charCodeAt(0)) % 65_521;
  return sum % tintCount;
}
