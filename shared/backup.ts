export const MIN_PHRASE_WORDS = 12;
export const BACKUP_PASSWORD_LENGTH = 20;

/** A recovery phrase becomes lower-case words with single blanks. A backup password has no blank and keeps its case. */
export function normalizeSecret(typed: string): string {
  const words = typed.trim().split(/\s+/);
  return words.length > 1 ? words.join(' ').toLowerCase() : words[0]!;
}

export function isCompleteSecret(secret: string): boolean {
  const words = secret.split(' ').length;
  return words === 1 ? secret.length >= BACKUP_PASSWORD_LENGTH : words >= MIN_PHRASE_WORDS;
}

/** Without the characters that are confused on paper. */
const letters = 'abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const symbols = '_+:<>?;-=';
const random = () => crypto.getRandomValues(new Uint32Array(1))[0]!;

export function generateBackupPassword(): string {
  const alphabets = [letters, symbols, ...Array<string>(BACKUP_PASSWORD_LENGTH - 2).fill(letters + symbols)];
  return alphabets
    .map((alphabet) => ({ character: alphabet[random() % alphabet.length], place: random() }))
    .sort((a, b) => a.place - b.place)
    .map(({ character }) => character)
    .join('');
}
