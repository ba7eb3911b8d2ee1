/*
 * Names the columns of a physiotherapy prescription and how each value is stored; the `Row` type
 * in model.ts is derived from it, so a rename here surfaces there.
 */
import type { Layout } from '../../pages/columns.ts';

export const layout = {
  columns: {
    type_ordonnance: 'digits',
    type_traitement: 'digits',
    pathologie: 'text',
    date_intervention: 'day',
    number: 'digits',
    frequency: 'text',
    traitement: 'text',
    zk10_body_part: 'text',
    zk11_body_parts: 'json',
    travel_expenses: 'flag',
    request_report: 'flag',
    remarques: 'textOrEmpty',
    accident_number: 'textOrEmpty',
    accident_date: 'day',
    date_expiration: 'day',
  },
  answerKey: 'kinesitherapieId',
} as const satisfies Layout;
