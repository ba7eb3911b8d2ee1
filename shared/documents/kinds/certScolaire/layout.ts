/*
 * Lists the stored columns of the school certificate with the kind of value in each; page.ts
 * derives its row type from it and measures the texts by it.
 */
import type { Layout } from '../../pages/columns.ts';

/**
 * `as const` keeps each kind as a literal type, which `LayoutRow` needs to tell the columns apart,
 * while `satisfies` checks the shape.
 */
export const layout = {
  columns: {
    from_date: 'day',
    to_date: 'day',
    is_incap_work: 'flag',
    is_incap_school: 'flag',
    is_incap_sport: 'flag',
    is_incap_creche: 'flag',
    is_incap_maison_relais: 'flag',
    is_incap_precoce: 'flag',
    other: 'textOrEmpty',
    consultation_date: 'day',
    consultation_from_hour: 'text',
    consultation_to_hour: 'text',
    sortie_autorisee: 'flag',
    reason_maladie: 'flag',
    reason_accident: 'flag',
    reason_prolongation: 'flag',
  },
} as const satisfies Layout;
