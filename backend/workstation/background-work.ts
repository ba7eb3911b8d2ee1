import { filled } from '../core/fields.ts';
import { getIsClient } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { cancelWork, workState } from '../core/work.ts';
import { listStuckEntries, retryOutbox } from '../db/outbox.ts';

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

/** Long work and the outbox, as the windows see them. A client's own work comes before its server's. */
export const backgroundWorkOperations = {
  'get-server-work': getServerWork,
  'cancel-server-work': cancelServerWork,
  'get-work': operation('desktop', {
    needs: 'start-page',
    input: { key: filled },
    reads: 'work',
    run: ({ key }, { doctorIfAny, ask }) =>
      workState(key, doctorIfAny) ?? (getIsClient() && doctorIfAny ? ask(getServerWork, { key }) : null),
  }),
  'cancel-work': operation('desktop', {
    needs: 'start-page',
    input: { key: filled },
    run: ({ key }, { doctorIfAny, ask }) =>
      getIsClient() && doctorIfAny && !workState(key, doctorIfAny)
        ? ask(cancelServerWork, { key })
        : cancelWork(key, doctorIfAny),
  }),
  'get-stuck-outbox-entries': operation('GET outbox', {
    needs: 'user',
    reads: 'outbox',
    run: (_, { db }) => listStuckEntries(db),
  }),
  'retry-outbox': operation('POST outbox/retry', { needs: 'user', run: (_, call) => retryOutbox(call) }),
};
