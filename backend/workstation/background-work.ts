/*
 * Lets the windows follow and cancel long work and handle stuck outbox entries. The 'desktop'
 * operations look for work on this computer first; a client that has none under the key asks its
 * server. With a doctor the question goes to the server's operations for users, and without one to
 * those for the computer, which look work up under null instead of a doctor.
 */
import { filled, rowId } from '../core/calls/fields.ts';
import { getIsClient } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { cancelWork, workState } from '../core/processes/work.ts';
import { listStuckEntries, putEntryAside, retryOutbox } from '../db/outbox.ts';

const getServerWork = operation('GET work', {
  needs: 'user',
  input: { key: filled },
  run: ({ key }, { doctor }) => workState(key, doctor),
});

const cancelServerWork = operation('DELETE work', {
  needs: 'user',
  input: { key: filled },
  run: ({ key }, { doctor }) => cancelWork(key, doctor),
});

/** What the computer does for nobody in particular, such as creating the demo. */
const getComputersWork = operation('computer', {
  needs: 'start-page',
  input: { key: filled },
  run: ({ key }) => workState(key, null),
});

const cancelComputersWork = operation('computer', {
  needs: 'start-page',
  input: { key: filled },
  run: ({ key }) => cancelWork(key, null),
});

/** Long work and the outbox, as the windows see them. A client's own work comes before its server's. */
export const backgroundWorkOperations = {
  'get-server-work': getServerWork,
  'cancel-server-work': cancelServerWork,
  'get-computers-work': getComputersWork,
  'cancel-computers-work': cancelComputersWork,
  'get-work': operation('desktop', {
    needs: 'start-page',
    input: { key: filled },
    reads: 'work',
    run: ({ key }, { doctorIfAny, ask }) => {
      const own = workState(key, doctorIfAny);
      // On a computer that is no client the local answer is final, even if there is no work.
      if (own || !getIsClient()) return own;
      if (doctorIfAny) return ask(getServerWork, { key });
      // Without a doctor only a client of the service has somewhere to ask; other clients get
      // null.
      return isServiceClient() ? ask(getComputersWork, { key }) : null;
    },
  }),
  'cancel-work': operation('desktop', {
    needs: 'start-page',
    input: { key: filled },
    run: ({ key }, { doctorIfAny, ask }) => {
      // Local work under this key takes the cancellation, so the server's work under the same key
      // goes on. A computer that is no client always cancels here.
      if (!getIsClient() || workState(key, doctorIfAny)) return cancelWork(key, doctorIfAny);
      if (doctorIfAny) return ask(cancelServerWork, { key });
      // With nobody to ask, the cancellation ends quietly, without an error.
      return isServiceClient() ? ask(cancelComputersWork, { key }) : undefined;
    },
  }),
  'get-stuck-outbox-entries': operation('GET outbox', {
    needs: 'user',
    reads: 'outbox',
    run: (_, { db }) => listStuckEntries(db),
  }),
  'put-outbox-entry-aside': operation('DELETE outbox/:id', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => putEntryAside(call, id),
  }),
  'retry-outbox': operation('POST outbox/retry', { needs: 'user', run: (_, call) => retryOutbox(call) }),
};
