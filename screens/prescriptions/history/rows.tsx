/*
 * Defines two kinds of history row: medicine lists with the text attached to them, and texts that
 * stand alone. For each, entries maps the stored records to items, Tick offers their lines for
 * picking, and useActions returns what can be done with one item. Editing and printing go through
 * open, which loads the dialogs on demand and hands them to the host; deleting sends a request
 * directly.
 */
import type { ReactNode } from 'react';
import type { PrescriptionContent } from '#shared/prescriptions/pages.ts';
import {
  blockOf,
  groupMedications,
  type MedicationGroup,
  standaloneTexts,
  type TextEntry,
  withLineBreaks,
} from '#shared/prescriptions/prescription.ts';
import { useRequest } from '../../data/operations.ts';
import { useIssuerContext } from '../../documents/issuer-context.ts';
import { useMayEditLists } from '../../record/fixed-data/chronic-list-card.tsx';
import { ChronicTreatmentListModal } from '../../record/fixed-data/chronic-list-modal.tsx';
import type { HistoryRows, RowHost } from '../../record/history/history-kind.ts';
import { MEDICATIONS, TEXTS } from './categories.ts';
import { marksOf, pickableText, ticksOf } from './row-parts.tsx';

/**
 * Only the type is taken here, which leaves nothing at run time, so the module itself still loads
 * at the import() in open.
 */
type Dialogs = typeof import('./dialogs.tsx');

/** The dialogs bring the printed pages with them, which the history itself doesn't need. */
async function open(host: RowHost, render: (dialogs: Dialogs, close: () => void) => ReactNode) {
  const dialogs = await import('./dialogs.tsx');
  host.openDialog((close) => render(dialogs, close));
}

/**
 * No attached text gives an empty array, so the caller can spread the result without a check.
 */
const textLines = (text: TextEntry | undefined) =>
  (text?.list ?? []).map((line) => ({ text: withLineBreaks(line) }));

export const medicationRows: HistoryRows<MedicationGroup> = {
  entries: ({ medicationsList, texts }, { t }) =>
    groupMedications(medicationsList, texts).map((group) => ({
      key: `medications-${group.id}`,
      date: group.created_at,
      categories: [MEDICATIONS],
      title: t('historyColumn.medications', 'Médicaments'),
      marks: marksOf(group, t),
      // Medicines first, then the attached text: Tick below builds its entries in the same order,
      // since a box finds its line by index. With two medicines, index 2 is the first line of the
      // text.
      lines: () => [
        ...group.items.map(({ full_name, instructions }) => ({
          text: full_name ?? t('prescriptionRow.unnamed', 'Sans nom'),
          detail: withLineBreaks(instructions ?? ''),
        })),
        ...textLines(group.attachedText),
      ],
      document: { kind: 'medications', id: group.id },
      record: group,
    })),
  Tick: ticksOf(({ record: { items, attachedText }, origin }) => [
    ...items.map((item) => ({ block: blockOf(item, !!origin) })),
    ...(attachedText ? pickableText(attachedText, origin) : []),
  ]),
  // The hooks run on every render and so must stay unconditional; the functions returned below
  // only run when an action is chosen.
  useActions(item, host) {
    const { record: group, origin } = item;
    const request = useRequest();
    const readContext = useIssuerContext(item, group.patient_id);
    const content = {
      blocks: group.items.map((item) => blockOf(item, !!origin)),
      text: group.attachedText?.list.join('\n') ?? '',
    };
    return {
      edit: () =>
        open(host, ({ EditMedicationsDialog }, close) => (
          <EditMedicationsDialog group={group} onClose={close} />
        )),
      async print() {
        // The dialog takes the finished context as a prop, so it opens only after this read; if
        // the read rejects, no dialog opens.
        const context = await readContext();
        await open(host, ({ ReprintDialog }, close) => (
          <ReprintDialog stored={group} context={context} onClose={close} />
        ));
      },
      saveAsChronic: useSaveAsChronic(host, content),
      delete: () => request('delete-medications-list', { id: group.id }),
    };
  },
};

export const textRows: HistoryRows<TextEntry> = {
  // Letters are filtered out below, while lab requests stay and only get another title.
  entries: ({ medicationsList, texts }, { t }) =>
    standaloneTexts(texts, groupMedications(medicationsList, texts))
      .filter(({ is_letter }) => !is_letter)
      .map((text) => ({
        key: `text-${text.id}`,
        date: text.created_at,
        categories: [TEXTS],
        title: text.is_analys
          ? t('prescriptionRow.labRequest', 'Demande d’analyses')
          : t('composer.prescription', 'Ordonnance'),
        marks: marksOf(text, t),
        lines: () => textLines(text),
        document: { kind: 'prescriptions', id: text.id },
        record: text,
      })),
  Tick: ticksOf(({ record, origin }) => pickableText(record, origin)),
  useActions(item, host) {
    const { record: text } = item;
    const request = useRequest();
    const readContext = useIssuerContext(item, text.patient_id);
    return {
      edit: () => open(host, ({ EditTextDialog }, close) => <EditTextDialog entry={text} onClose={close} />),
      async print() {
        const context = await readContext();
        await open(host, ({ ReprintDialog }, close) => (
          <ReprintDialog stored={text} context={context} onClose={close} />
        ));
      },
      saveAsChronic: useSaveAsChronic(host, { blocks: [], text: text.list.join('\n') }),
      delete: () => request('delete-text', { id: text.id }),
    };
  },
};

function useSaveAsChronic({ patientId, openDialog }: RowHost, content: PrescriptionContent) {
  // The hook itself runs for everyone; without the right to edit lists the action is undefined
  // instead of a function.
  if (!useMayEditLists()) return undefined;
  return () =>
    openDialog((close) => (
      <ChronicTreatmentListModal patientId={patientId} content={content} onClose={close} />
    ));
}
