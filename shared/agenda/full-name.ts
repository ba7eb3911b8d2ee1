/** Words that begin a part of a surname, and often join a first name too. */
export const particles = new Set(
  'da das de del della den der des di do dos du el la le ten ter van von zu'.split(' '),
);

/**
 * Splits a name that was written in one piece. Words in capitals are the surname, unless all are; otherwise it starts
 * at a particle ("Maria da Silva"), or is the last word.
 */
export function splitFullName(text: string): { surname: string; name: string } {
  const words = text.replaceAll(',', ' ').trim().split(/\s+/);
  const marked = words.filter(isInCapitals);
  if (marked.length > 0 && marked.length < words.length) {
    return { surname: marked.join(' '), name: words.filter((word) => !isInCapitals(word)).join(' ') };
  }
  const particle = words.findIndex((word, at) => at > 0 && particles.has(word.toLowerCase()));
  const start = particle > 0 ? particle : words.length - 1;
  return { surname: words.slice(start).join(' '), name: words.slice(0, start).join(' ') };
}

/** Initials, such as "J.-P.", don't count. */
const isInCapitals = (word: string): boolean => /\p{Lu}{2}/u.test(word) && !/\p{Ll}/u.test(word);
