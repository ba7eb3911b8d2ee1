/* What other features may use of the mailboxes. */

import { esanteCodeOperations } from './accounts/esante-codes.ts';
import { accountOperations } from './accounts/operations.ts';

/** Where the codes of the eHealth sign-in arrive. */
export const esanteCodes = {
  accounts: accountOperations['get-email-accounts'],
  last: esanteCodeOperations['get-last-esante-code'],
  markSeen: esanteCodeOperations['mark-esante-code-seen'],
  remove: esanteCodeOperations['delete-esante-code'],
};
