/*
 * Builds the option editors by which a layout chooses the charts of the laboratory, growth and
 * health blocks. The three differ only in the layout field they use and the keys they offer.
 */
import { GROWTH_CHART_KEYS, HEALTH_CHART_KEYS, LAB_ANALYTE_KEYS } from '#shared/records/layout/vocabulary.ts';
import type { BlockOptions } from '../../record/extension-points.ts';
import { KeyChecks } from '../../record/layout/options/choices.tsx';
import { chartLabel } from './labels.ts';

/** A block's choice of charts. Without a tick it shows all of them. */
function chartOptions(
  field: 'analyses' | 'charts' | 'parameters',
  keys: readonly string[],
): BlockOptions<string[]> {
  return {
    // Copies the keys, so that the editor gets an array of its own and not the shared vocabulary.
    read: (item) => item?.[field] ?? [...keys],
    // An empty choice is stored as the full list, so a block can't be left without charts.
    write: (chosen) => ({ [field]: chosen.length ? chosen : [...keys] }),
    // Compares only the number of keys.
    summary({ [field]: chosen = keys }, { t }) {
      return [
        chosen.length === keys.length
          ? t('charts.all', 'Tous les graphiques')
          : chosen.map(chartLabel).join(', '),
      ];
    },
    Editor: ({ values, onChange, vocabulary: { t } }) => (
      <KeyChecks
        label={t('charts.shown', 'Graphiques affichés')}
        keys={keys}
        labelOf={chartLabel}
        value={values}
        onChange={onChange}
      />
    ),
  };
}

export const labOptions = chartOptions('analyses', LAB_ANALYTE_KEYS);
export const growthOptions = chartOptions('charts', GROWTH_CHART_KEYS);
export const healthOptions = chartOptions('parameters', HEALTH_CHART_KEYS);
