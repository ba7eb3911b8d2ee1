import './clock.ts';
import { demoDoctors } from '#backend/core/demo-practice.ts';
import { lastPidVariant } from '../screens/billing/entry/payment/direct-payment.ts';
import { startBackEnd } from './connection.ts';
import { answerFileCalls } from './files.ts';
import { obeyHost } from './host-messages.ts';
import { pageTasks } from './page-tasks.ts';

const window = crypto.randomUUID();
// Each visit starts afresh, also that of a reloaded page.
sessionStorage.clear();
sessionStorage.setItem('vuzo-window', window);
// Its stand-in answers in this page.
lastPidVariant.set(demoDoctors[0], 'econnector');
try {
  await Promise.all([startBackEnd(pageTasks), answerFileCalls(window)]);
  const { router } = await import('../screens/main.tsx');
  obeyHost(router);
} catch (error) {
  const notice = document.createElement('p');
  notice.textContent =
    'La démonstration n’a pas pu démarrer. Rechargez la page, ou essayez un autre navigateur.';
  document.getElementById('root')!.replaceChildren(notice);
  throw error;
}
