import type { Layout } from '../../pages/columns.ts';

/** Older versions stored one garment in columns. A write clears them, so that `body_parts` alone counts. */
const olderColumns = {
  nombre: null,
  type: null,
  degre_compression: null,
  duration_months: null,
  duration_weeks: null,
  duration_hours: null,
  motivation: null,
};

export const layout = {
  columns: {
    diagnostic_medical: 'text',
    date_intervention_chirurgicale: 'day',
    date_lymphatique: 'day',
    remarques: 'text',
    accident_number: 'textOrEmpty',
    accident_date: 'day',
    date_expiration: 'day',
  },
  packed: {
    fields: { lines: 'list' },
    pack: ({ lines }) => ({ body_parts: JSON.stringify({ lines: lines ?? [] }), ...olderColumns }),
    // What an older version stored there has become lines.
    rest: { body_parts: (stored) => (stored.lines ? stored : {}) },
  },
  answerKey: 'compressionId',
} as const satisfies Layout;
