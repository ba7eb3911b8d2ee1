import type { SecureStorage } from '#desktop/desktop.ts';

/** The demo has no secrets: everything in it is invented, and public. */
export const secure: SecureStorage = {
  kind: 'file',
  encrypt: (text) => Buffer.from(text).toString('base64'),
  decrypt: (sealed) => Buffer.from(sealed, 'base64').toString(),
};
