/*
 * Defines which lines a patient information block shows. An empty selection is replaced by the
 * defaults both on reading and on writing, so a saved block has at least the default lines.
 */
import type { TFunction } from 'i18next';
import {
  DEFAULT_PATIENT_INFO_FIELDS,
  PATIENT_INFO_FIELDS,
  type PatientInfoField,
} from '#shared/records/layout/vocabulary.ts';
import type { BlockOptions } from '../../extension-points.ts';
import { patientInfoLabels } from '../../page/patient-info-labels.ts';
import { KeyChecks } from './choices.tsx';

export const patientInfoOptions: BlockOptions<{ fields: PatientInfoField[] }> = {
  // The defaults are copied because the editor's values are a mutable array, while the constant is
  // shared.
  read: (item) => ({ fields: item?.fields?.length ? item.fields : [...DEFAULT_PATIENT_INFO_FIELDS] }),
  // The order of ticking is kept and is also the order in the summary.
  write: ({ fields }) => ({ fields: fields.length > 0 ? fields : [...DEFAULT_PATIENT_INFO_FIELDS] }),
  summary: ({ fields = DEFAULT_PATIENT_INFO_FIELDS }, { t }) => [
    fields.map((field) => labelOf(field, t)).join(', '),
  ],
  Editor: ({ values, onChange, vocabulary: { t } }) => (
    <KeyChecks
      label={t('patientLayoutBuilder.editor.fields', 'Lignes affichées')}
      keys={PATIENT_INFO_FIELDS}
      labelOf={(field) => labelOf(field, t)}
      value={values.fields}
      onChange={(fields) => onChange({ fields })}
    />
  ),
};

/**
 * Looks up the translation key and the French fallback for the field.
 */
const labelOf = (field: PatientInfoField, t: TFunction) =>
  t(patientInfoLabels[field].key, patientInfoLabels[field].french);
