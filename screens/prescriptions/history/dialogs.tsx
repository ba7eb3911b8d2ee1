/*
 * Edits stored prescriptions and prints them again. One generic dialog keeps the head and the
 * content together as a single set of values, and two wrappers supply what differs between
 * medicines and texts: how each is read, normalised, written and edited. The save gets the record
 * that the edit is based on; if it had to merge somebody else's changes, the merged values and the
 * newer record replace both in one step, and the next save starts from those. Reprinting takes no
 * part in this and renders the record as stored.
 */
import { Textarea } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { dayOf } from '#shared/documents/pages/values.ts';
import {
  contentOf,
  renderMedicationsPrescription,
  renderTextPrescription,
} from '#shared/prescriptions/pages.ts';
import {
  blockOf,
  headOf,
  type MedicationGroup,
  namedBlocks,
  type PrescriptionColumns,
  type PrescriptionHead,
  type TextEntry,
  trimLines,
} from '#shared/prescriptions/prescription.ts';
import type { InputOf } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { type DescribedField, mergedNotice, useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SaveFailure } from '../../ui/pages/save-failure.tsx';
import { CheckedLines } from '../lines/checked-lines.tsx';
import { comparableBlocks, namedTwice, shownBlocks, withKnownIds } from '../lines/versions.ts';
import { expiresBeforeIssue, HeadFields, headGroups, useHeadDescriptions } from '../print/head-fields.tsx';
import { PrescriptionPrintDialog } from '../print/print-dialog.tsx';

/**
 * The name also selects the input type, so each wrapper's `write` is checked against the operation
 * that it sends to.
 */
type EditedPrescription = 'update-medications-list' | 'update-text' | 'update-analyses';

/**
 * The content is spread over the head in one object, so its fields must not share a name with
 * those of the head: the content's would win.
 */
interface Props<Of extends EditedPrescription, Stored extends PrescriptionColumns, Content extends object> {
  title: string;
  operation: Of;
  stored: Stored;
  /** What is edited of it besides the head. */
  contentOf(stored: Stored): Content;
  /** The content as it is stored: what a save sends must be found again as the same. */
  normalise(content: Content): Content;
  /**
   * Gets head and content in one object. The wrappers take out their own fields and pass on the
   * rest as the head.
   */
  write(values: PrescriptionHead & Content): Omit<InputOf<Of>, 'base'>;
  describe: Record<keyof Content, DescribedField>;
  /** Names what needs a second look once another person's changes were taken in. */
  warningOf?(merged: Content): string;
  /** An empty prescription is deleted, not saved. */
  isComplete(content: Content): boolean;
  hasParticulars?: boolean;
  onClose(): void;
  /**
   * `onChange` takes only the fields that changed; the others keep their latest values.
   */
  children(content: Content, onChange: (changes: Partial<Content>) => void): ReactNode;
}

/**
 * Edits a copy of a stored prescription of any kind. After a failed save it stays open with all that was typed. What
 * somebody else has changed meanwhile is taken into the dialog, to be read before it is stored.
 */
export function PrescriptionEditModal<
  Of extends EditedPrescription,
  Stored extends PrescriptionColumns,
  Content extends object,
>({
  title,
  operation,
  stored,
  contentOf,
  normalise,
  write,
  describe,
  warningOf,
  isComplete,
  hasParticulars,
  onClose,
  children,
}: Props<Of, Stored, Content>) {
  const { t } = useTranslation();
  type Values = PrescriptionHead & Content;
  // Built once and kept, because `isChanged` compares by reference. Any edit makes a new object,
  // so typing a letter and deleting it again still counts as a change.
  const [initial] = useState((): Values => ({ ...headOf(stored), ...contentOf(stored) }));
  // Both are in one state so that merged values are never paired with the older record.
  const [{ record, values }, setEdit] = useState({ record: stored, values: initial });
  // Works from the latest state, so two changes in one event don't undo each other.
  const set = (changes: Partial<Values>) =>
    setEdit((edit) => ({ ...edit, values: { ...edit.values, ...changes } }));
  const described: Partial<Record<string, DescribedField>> = { ...useHeadDescriptions(), ...describe };
  const save = useRecordEdit<Of, Stored, Values>(operation, {
    record,
    // The record goes through the same `normalise` as the values being saved, so a difference of
    // form alone doesn't pass for an edit.
    read: (stored) => ({ ...headOf(stored), ...normalise(contentOf(stored)) }),
    write,
    // A field that nobody described is named by its key.
    describe: (field) => described[field] ?? { name: field },
    together: headGroups,
    // The state is set before the warning is thrown, so the dialog already holds the merged values
    // that the message is about. Without a warning, as for texts, nothing is thrown here.
    onMerged(merged, present) {
      setEdit({ record: present, values: { ...merged, ...normalise(merged) } });
      const warning = warningOf?.(merged);
      if (warning) throw new ExplainedError(`${mergedNotice()} ${warning}`);
    },
  });
  // Taken from the current record and not from `stored`, so after a merge the dates are compared
  // with the newer ones.
  const before = headOf(record);
  // Compared by day: moving the issue from 08:00 to 15:00 of the same day is no new date. One
  // changed field is enough.
  const hasNewDates = (['created_at', 'valid_until'] as const).some(
    (field) => dayOf(values[field]) !== dayOf(before[field]),
  );
  const { mutateAsync, error } = useMutation({
    // The normalised content is spread last, so it replaces the fields as typed while the head
    // stays as it is.
    mutationFn: () => save({ ...values, ...normalise(values) }),
    onSuccess: onClose,
  });
  return (
    <Dialog size="form" title={title} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        // One that was stored with such dates before can still be edited.
        isComplete={isComplete(values) && !(hasNewDates && expiresBeforeIssue(values))}
        isChanged={values !== initial}
        onSubmit={() => mutateAsync()}
        onCancel={onClose}
      >
        <SaveFailure error={error} />
        {children(values, (changes) => set(changes as Partial<Values>))}
        <HeadFields
          head={values}
          onChange={(head) => set(head as Partial<Values>)}
          hasParticulars={hasParticulars}
        />
      </Form>
    </Dialog>
  );
}

export function EditMedicationsDialog({ group, onClose }: { group: MedicationGroup; onClose(): void }) {
  const { t } = useTranslation();
  // Labels the field and also names it in `describe`, so both use the same words.
  const attachedText = t('editPrescription.attachedText', 'Texte joint');
  return (
    <PrescriptionEditModal
      title={t('editPrescription.editMedications', 'Modifier les médicaments')}
      operation="update-medications-list"
      stored={group}
      contentOf={contentOf}
      normalise={({ blocks, text }) => ({ blocks: comparableBlocks(blocks), text: trimLines(text) })}
      write={({ blocks, text, ...head }) => ({
        id: group.id,
        ...head,
        medicationBlocks: withKnownIds(
          blocks,
          group.items.map((item) => blockOf(item)),
        ),
        attached_text: text,
      })}
      describe={{
        blocks: { name: t('historyColumn.medications', 'Médicaments'), show: shownBlocks },
        text: { name: attachedText },
      }}
      warningOf={({ blocks }) => {
        // A merge can bring together the same medicine from both sides. If `namedTwice` gives
        // 'Dafalgan', the message is 'Prescrit deux fois : Dafalgan.'; an empty list gives an
        // empty string, which raises no warning.
        const twice = namedTwice(blocks);
        return twice.length
          ? t('editPrescription.twice', 'Prescrit deux fois : {{medicines}}.', {
              medicines: twice.join(', '),
            })
          : '';
      }}
      isComplete={({ blocks }) => namedBlocks(blocks).length > 0}
      hasParticulars
      onClose={onClose}
    >
      {({ blocks, text }, set) => (
        <>
          <CheckedLines
            patientId={group.patient_id}
            blocks={blocks}
            onChange={(changed) => set({ blocks: changed })}
          />
          <Textarea
            autosize
            maxRows={6}
            label={attachedText}
            value={text}
            onChange={({ currentTarget }) => set({ text: currentTarget.value })}
          />
        </>
      )}
    </PrescriptionEditModal>
  );
}

/** Also edits letters. */
export function EditTextDialog({ entry, onClose }: { entry: TextEntry; onClose(): void }) {
  const { t } = useTranslation();
  // One choice stands for the two flags of a stored text. `is_letter` is looked at first, then
  // `is_analys`, and neither gives 'ordonnance'. `write` turns the choice back into flags, so at
  // most one of them is true after a save.
  const kinds = {
    ordonnance: t('editPrescription.kindOrdonnance', 'Ordonnance'),
    letter: t('editPrescription.kindLetter', 'Lettre'),
    analyses: t('editPrescription.kindAnalyses', 'Analyses'),
  };
  return (
    <PrescriptionEditModal
      title={t('editPrescription.editText', 'Modifier le texte')}
      operation="update-text"
      stored={entry}
      contentOf={({ list, is_letter, is_analys }: TextEntry) => ({
        text: list.join('\n'),
        kind: is_letter ? 'letter' : is_analys ? 'analyses' : 'ordonnance',
      })}
      normalise={({ text, kind }) => ({ text: trimLines(text), kind })}
      write={({ text, kind, ...head }) => ({
        id: entry.id,
        ...head,
        text,
        is_letter: kind === 'letter',
        is_analys: kind === 'analyses',
      })}
      describe={{
        // Both versions of a prescribed line would be two doses.
        text: { name: t('composer.text', 'Texte'), hasLines: !!entry.is_letter },
        kind: {
          name: t('editPrescription.kind', 'Type de document'),
          // Gives the translated label, so that 'letter' reads as 'Lettre' and not as its key.
          show: (kind) => kinds[kind as keyof typeof kinds],
        },
      }}
      isComplete={({ text }) => !!text.trim()}
      hasParticulars={!entry.is_letter && !entry.is_analys}
      onClose={onClose}
    >
      {({ text, kind }, set) => (
        <>
          <SegmentedControl
            value={kind}
            onChange={(chosen) => set({ kind: chosen })}
            data={Object.entries(kinds).map(([value, label]) => ({ value, label }))}
          />
          <Textarea
            data-autofocus
            autosize
            minRows={10}
            maxRows={20}
            aria-label={t('composer.text', 'Texte')}
            value={text}
            onChange={({ currentTarget }) => set({ text: currentTarget.value })}
          />
        </>
      )}
    </PrescriptionEditModal>
  );
}

/**
 * Tells the two kinds apart by `items`, which a group of medicines has. The id and head passed to
 * `render` are left aside, as the stored record is drawn unchanged, but the context is the one
 * that the print dialog passes, not the prop of the same name.
 */
export function ReprintDialog({
  stored,
  context,
  onClose,
}: {
  stored: MedicationGroup | TextEntry;
  context: PageContext;
  onClose(): void;
}) {
  const { t } = useTranslation();
  return (
    <PrescriptionPrintDialog
      {...{ context, onClose }}
      title={t('composer.prescription', 'Ordonnance')}
      id={stored.id}
      head={headOf(stored)}
      render={(_id, _head, context) =>
        'items' in stored
          ? renderMedicationsPrescription(stored, context)
          : renderTextPrescription(stored, context)
      }
    />
  );
}
