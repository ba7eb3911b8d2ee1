import './clock.ts';
import './storage.ts';
import { demoDoctors } from '#backend/core/data/demo-practice.ts';
import { lastPidVariant } from '../screens/billing/entry/payment/direct-payment.ts';
import { startBackEnd } from './connection.ts';
import { answerFileCalls } from './files.ts';
import { obeyHost } from './host-messages.ts';
import { pageTasks } from './page-tasks.ts';

async function start(): Promise<void> {
  const window = crypto.randomUUID();
  sessionStorage.setItem('vuzo-window', window);
  // Its stand-in answers in this page.
  lastPidVariant.set(demoDoctors[0], 'econnector');
  const started = Promise.all([startBackEnd(pageTasks), answerFileCalls(window)]);
  // The screens load meanwhile, and their calls wait for the back end.
  const { router } = await import('../screens/main.tsx');
  obeyHost(router);
  await started;
}

// No `await` here: the screens share modules with this one, and would wait for its end.
start().catch((error) => {
  const notice = document.createElement('p');
  notice.textContent =
    'La démonstration n’a pas pu démarrer. Rechargez la page, ou essayez un autre navigateur.';
  document.body.replaceChildren(notice);
  throw error;
});
