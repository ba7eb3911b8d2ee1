/**
 * Builds the default layout and action lists of the patient record as a plain object. The two
 * helpers write sizes in percent, and `more` is spread last, so that a block can carry settings of
 * its own, such as its `type`.
 */
const block = (component: string, height: number, more: object = {}) => ({
  component,
  height,
  unit: '%',
  ...more,
});
/**
 * The heights within a column add up to 100: 60 + 40, then 20 + 4 × 20, then 4 × 25.
 */
const column = (items: object[]) => ({ width: 25, unit: '%', items });

/** How a new database arranges the patient record, whatever its doctor's profession. */
export const firstRecordSettings = {
  layout: {
    columns: [
      column([
        block('historyList', 60, {
          categories: 'Tout',
          showCategorySelect: true,
          defaultCategory: 'Tout',
        }),
        block('historyComposer', 40),
      ]),
      column([
        block('consultationNotes', 20),
        ...[1, 2, 3, 5].map((type) => block('consultationData', 20, { type })),
      ]),
      column([1, 2, 3, 4].map((type) => block('fixedData', 25, { type }))),
    ],
  },
  historyActions: {
    showInMenu: [
      'clearInputs',
      'toggleTemplates',
      'addPrescriptionTemplate',
      'saveAsChronicTreatment',
      'certificateTravail',
      'certificateFamiliales',
      'certificatePresence',
      'imagerieMedicale',
      'kinesitherapie',
    ],
    showInPanel: ['text', 'medications'],
  },
};
