/*
 * Defines a block whose only option is the id of a fixed-data type: reading, storing, describing
 * and editing all work on that one field.
 */
import type { BlockOptions } from '../../extension-points.ts';
import { TypeSelect, typeName } from './choices.tsx';

/** For the doctor's own fixed data and for those of colleagues. */
export const fixedDataOptions: BlockOptions<{ type: number | undefined }> = {
  // A new block starts with the first type in the list, or with undefined if the list is empty.
  read: (item, { fixedDataTypes }) => ({
    type: typeof item?.type === 'number' ? item.type : fixedDataTypes[0]?.id,
  }),
  write: ({ type }) => ({ type }),
  name: (item, { fixedDataTypes }) => typeName(fixedDataTypes, item.type),
  // Adds a line only when the id isn't in the list, to explain why the block stays hidden.
  summary: ({ type }, { t, fixedDataTypes }) =>
    fixedDataTypes.some(({ id }) => id === type)
      ? []
      : [
          t(
            'patientLayoutBuilder.meta.unknownType',
            'La rubrique {{type}} n’existe pas : ce bloc ne s’affiche pas.',
            { type },
          ),
        ],
  Editor: ({ values, onChange, vocabulary: { t, fixedDataTypes } }) => (
    <TypeSelect
      label={t('patientLayoutBuilder.editor.type', 'Rubrique')}
      types={fixedDataTypes}
      value={values.type}
      onChange={(type) => onChange({ type })}
    />
  ),
};
