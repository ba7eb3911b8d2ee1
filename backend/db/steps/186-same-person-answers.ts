import { script } from './makers.ts';

/** What people answered to "is this the same person?", by the uuids of the two cards in their order. */
export const step = script(`
  CREATE TABLE same_person_answers (
    card_uuid TEXT NOT NULL,
    other_card_uuid TEXT NOT NULL,
    is_same INTEGER NOT NULL,
    answered_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (card_uuid, other_card_uuid)
  );
`);
