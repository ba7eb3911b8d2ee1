import { addColumns, inOrder, script } from './makers.ts';

/** Tells a message that has arrived from one that must be sent again. */
export const step = inOrder(
  addColumns('chat_messages_cache', { client_msg_id: 'TEXT' }),
  script(`
    CREATE INDEX idx_chat_cache_client_id ON chat_messages_cache (client_msg_id) WHERE client_msg_id IS NOT NULL;
  `),
);
