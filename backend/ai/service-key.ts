/** Printable characters without a space, as they go into a header. */
export const serviceKeyPattern = /^[!-~]{10,500}$/;

/** What the screens show of a stored key: its first and last characters. */
export const keyHint = (key: string): string => `${key.slice(0, 3)}…${key.slice(-4)}`;
