/*
 * Builds the list of blocks that a record layout can draw, each tied to a component name. The two
 * loaders of an entry are dynamic imports, so listing a block doesn't itself pull in its component
 * or its options. isShown and isPinned judge one layout item at a time, and isGrouped lets
 * neighbouring items of the same block share a caption in Columns.
 */
import { ALLERGIES_TYPE } from '#shared/records/fixed-data.ts';
import { text } from '../../data/text.ts';
import type { RecordBlock } from '../extension-points.ts';
import { consultationTypeOf, fixedDataTypeOf } from './item-types.ts';

/** The blocks of the consultation, the fixed data and the patient's card. */
export const ownBlocks: RecordBlock[] = [
  {
    component: 'historyList',
    label: text('historyColumn.title', 'Historique'),
    load: async () => (await import('../history/history-column.tsx')).HistoryColumn,
    loadOptions: async () => (await import('../layout/options/history-list.tsx')).historyListOptions,
  },
  {
    component: 'consultationData',
    label: text('recordBlocks.consultationData', 'Consultation'),
    isGrouped: true,
    // False when the item's type has no field: an item of type 4 finds nothing if type 4 is
    // inactive and isn't the health parameters.
    isShown: (item, { consultationDataTypes }) =>
      consultationTypeOf(item, consultationDataTypes) !== undefined,
    load: async () => (await import('../consultation/consultation-data-field.tsx')).ConsultationBlock,
    loadOptions: async () =>
      (await import('../layout/options/consultation-data.tsx')).consultationDataOptions,
  },
  {
    component: 'fixedData',
    label: text('recordBlocks.fixedData', 'Données fixes'),
    isGrouped: true,
    // Among these blocks only an allergies item is pinned, and Columns then publishes its height
    // to the rest of the column.
    isPinned: ({ type }) => type === ALLERGIES_TYPE,
    isShown: (item, { fixedDataTypes }) => fixedDataTypeOf(item, fixedDataTypes) !== undefined,
    load: async () => (await import('../fixed-data/fixed-data-field.tsx')).FixedDataBlock,
    loadOptions: async () => (await import('../layout/options/fixed-data.tsx')).fixedDataOptions,
  },
  {
    component: 'patientInfo',
    label: text('patientInfo.title', 'Coordonnées'),
    load: async () => (await import('./patient-info-block.tsx')).PatientInfoBlock,
    loadOptions: async () => (await import('../layout/options/patient-info.tsx')).patientInfoOptions,
  },
  {
    component: 'otherFixedData',
    label: text('recordBlocks.otherFixedData', 'Données fixes des confrères'),
    isGrouped: true,
    // The same test as for the doctor's own fixed data: the item's type must be among the
    // fixedDataTypes of the context.
    isShown: (item, { fixedDataTypes }) => fixedDataTypeOf(item, fixedDataTypes) !== undefined,
    load: async () => (await import('../fixed-data/colleague-texts.tsx')).OtherDoctorsFixedDataList,
    loadOptions: async () => (await import('../layout/options/fixed-data.tsx')).fixedDataOptions,
  },
];
