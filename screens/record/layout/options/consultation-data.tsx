/*
 * Defines how a consultation data block is read, stored, described and edited. Such a block shows
 * either one consultation type or a set of health measures, and both cases share the stored field
 * "type": a number for the former, the HEALTH_PARAMETERS marker for the latter. Reading splits
 * this into a strategy with separate values, the editor changes those, and writing joins them
 * again.
 */
import type { TFunction } from 'i18next';
import {
  DEFAULT_MEASUREMENT_KEYS,
  HEALTH_PARAMETERS,
  MEASUREMENT_KEYS,
  type MeasurementKey,
} from '#shared/records/layout/vocabulary.ts';
import { measures } from '#shared/records/measures.ts';
import { SegmentedControl } from '../../../ui/forms/segmented-control.tsx';
import { measureLabels } from '../../../ui/measure-labels.ts';
import type { BlockOptions } from '../../extension-points.ts';
import type { LayoutVocabulary } from '../vocabulary.ts';
import { KeyChecks, TypeSelect, typeName } from './choices.tsx';

interface Values {
  /** "type" is one consultation data type, "flag" the measures. */
  strategy: 'type' | 'flag';
  /**
   * Undefined when the block names no type and the vocabulary offers none.
   */
  type: number | undefined;
  measurementKeys: readonly MeasurementKey[];
}

export const consultationDataOptions: BlockOptions<Values> = {
  // Without an item, as for a new block, this gives the first offered type and the default
  // measures. The values of both strategies are filled in either case, so switching in the editor
  // has something to show at once.
  read: (item, vocabulary) => ({
    strategy: item?.type === HEALTH_PARAMETERS ? 'flag' : 'type',
    type: typeof item?.type === 'number' ? item.type : offeredTypes(vocabulary)[0]?.id,
    measurementKeys: item?.measurementKeys ?? DEFAULT_MEASUREMENT_KEYS,
  }),
  // Stores only what belongs to the chosen strategy; what was picked under the other one is
  // dropped.
  write({ strategy, type, measurementKeys }) {
    if (strategy === 'type') return { type };
    // Filtering the full list puts the keys in its order, whatever the order of ticking: with A,
    // B, C in the list, ticking C and then A stores A, C.
    const keys = MEASUREMENT_KEYS.filter((key) => measurementKeys.includes(key));
    // An empty choice is stored as undefined, which both read and summary take as the default
    // measures. A block with no measure at all can't be written.
    return { type: HEALTH_PARAMETERS, measurementKeys: keys.length > 0 ? keys : undefined };
  },
  name: ({ type }, vocabulary) =>
    type === HEALTH_PARAMETERS ? measuresName(vocabulary) : typeName(vocabulary.consultationTypes, type),
  summary({ type, measurementKeys = DEFAULT_MEASUREMENT_KEYS }, { t, consultationTypes }) {
    if (type === HEALTH_PARAMETERS) {
      const value = measurementKeys.map((key) => measurementLabel(key, t)).join(', ');
      return [t('patientLayoutBuilder.meta.measurementKeys', 'Mesures : {{value}}', { value })];
    }
    // Looks in all consultation types, not just the offered ones, so the warning appears only for
    // an id that is missing altogether. A known type needs no line, as its name already heads the
    // block.
    return consultationTypes.some(({ id }) => id === type)
      ? []
      : [
          t(
            'patientLayoutBuilder.meta.unknownType',
            'La rubrique {{type}} n’existe pas : ce bloc ne s’affiche pas.',
            { type },
          ),
        ];
  },
  Editor({ values, onChange, vocabulary }) {
    // Only dietitians are offered the waist circumference; the filter on the keys below affects
    // what can be ticked, not what a stored block already holds.
    const { t, isDietitian } = vocabulary;
    return (
      <>
        <SegmentedControl
          value={values.strategy}
          data={[
            { value: 'type', label: t('patientLayoutBuilder.editor.type', 'Rubrique') },
            { value: 'flag', label: measuresName(vocabulary) },
          ]}
          onChange={(strategy) => onChange({ ...values, strategy: strategy === 'flag' ? 'flag' : 'type' })}
        />
        {values.strategy === 'type' ? (
          <TypeSelect
            label={t('patientLayoutBuilder.editor.type', 'Rubrique')}
            types={offeredTypes(vocabulary)}
            value={values.type}
            onChange={(type) => onChange({ ...values, type })}
          />
        ) : (
          <KeyChecks
            label={t('patientLayoutBuilder.editor.measurementKeys', 'Mesures affichées')}
            keys={MEASUREMENT_KEYS.filter((key) => isDietitian || key !== 'waistCircumference')}
            labelOf={(key) => measurementLabel(key, t)}
            value={values.measurementKeys}
            onChange={(measurementKeys) => onChange({ ...values, measurementKeys })}
          />
        )}
      </>
    );
  },
};

/**
 * The type flagged as health parameters is left out, because the measures strategy stands for it.
 */
const offeredTypes = ({ consultationTypes }: LayoutVocabulary) =>
  consultationTypes.filter((type) => !type.is_health_parameters);

/**
 * Prefers the practice's own name for the flagged type. A missing type or a blank name falls
 * through to the translated text, since an empty string is falsy.
 */
const measuresName = ({ t, consultationTypes }: LayoutVocabulary): string =>
  consultationTypes.find((type) => type.is_health_parameters)?.name.trim() ||
  t('patientLayoutBuilder.consultationStrategy.healthParameters', 'Paramètres de santé');

/**
 * The layout's key differs in role from the measure's own key, which finds the label. A key with
 * no matching measure is shown as it is.
 */
function measurementLabel(layoutKey: MeasurementKey, t: TFunction): string {
  const measure = measures.find((each) => each.layoutKey === layoutKey);
  return measure ? t(measureLabels[measure.key].key, measureLabels[measure.key].french) : layoutKey;
}
