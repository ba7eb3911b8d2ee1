import { Alert, Textarea } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageContext } from '#shared/documents/pages/context.ts';
import {
  contentOf,
  renderMedicationsPrescription,
  renderTextPrescription,
} from '#shared/prescriptions/pages.ts';
import {
  headOf,
  type MedicationGroup,
  namedBlocks,
  type PrescriptionColumns,
  type PrescriptionHead,
  type TextEntry,
} from '#shared/prescriptions/prescription.ts';
import { useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { SegmentedControl } from '../../ui/segmented-control.tsx';
import { CheckedLines } from '../lines/checked-lines.tsx';
import { HeadFields } from '../print/head-fields.tsx';
import { PrescriptionPrintDialog } from '../print/print-dialog.tsx';

interface Props<Content> {
  title: string;
  stored: PrescriptionColumns;
  content: Content;
  /** An empty prescription is deleted, not saved. */
  isComplete(content: Content): boolean;
  save(head: PrescriptionHead, content: Content): Promise<unknown>;
  hasParticulars?: boolean;
  onClose(): void;
  children(content: Content, onChange: (changes: Partial<Content>) => void): ReactNode;
}

/** Edits a copy of a stored prescription of any kind. After a failed save it stays open with all that was typed. */
export function PrescriptionEditModal<Content>({
  title,
  stored,
  content,
  isComplete,
  save,
  hasParticulars,
  onClose,
  children,
}: Props<Content>) {
  const { t } = useTranslation();
  const [initial] = useState({ head: headOf(stored), content });
  const [values, setValues] = useState(initial);
  const { mutateAsync, error } = useMutation({
    mutationFn: () => save(values.head, values.content),
    onSuccess: onClose,
  });
  return (
    <Dialog size="form" title={title} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isComplete={isComplete(values.content)}
        isChanged={values !== initial}
        onSubmit={() => mutateAsync()}
        onCancel={onClose}
      >
        {children(values.content, (changes) =>
          setValues((before) => ({ ...before, content: { ...before.content, ...changes } })),
        )}
        <HeadFields
          head={values.head}
          onChange={(head) => setValues((before) => ({ ...before, head }))}
          hasParticulars={hasParticulars}
        />
        {error && (
          <Alert color="red" role="alert">
            {errorText(error)}
          </Alert>
        )}
      </Form>
    </Dialog>
  );
}

export function EditMedicationsDialog({ group, onClose }: { group: MedicationGroup; onClose(): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  return (
    <PrescriptionEditModal
      title={t('editPrescription.editMedications', 'Modifier les médicaments')}
      stored={group}
      content={contentOf(group)}
      isComplete={({ blocks }) => namedBlocks(blocks).length > 0}
      save={(head, { blocks, text }) =>
        request('update-medications-list', {
          id: group.id,
          ...head,
          medicationBlocks: namedBlocks(blocks),
          attached_text: text,
        })
      }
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
            label={t('editPrescription.attachedText', 'Texte joint')}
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
  const request = useRequest();
  return (
    <PrescriptionEditModal
      title={t('editPrescription.editText', 'Modifier le texte')}
      stored={entry}
      content={{
        text: entry.list.join('\n'),
        kind: entry.is_letter ? 'letter' : entry.is_analys ? 'analyses' : 'ordonnance',
      }}
      isComplete={({ text }) => !!text.trim()}
      save={(head, { text, kind }) =>
        request('update-text', {
          id: entry.id,
          ...head,
          text,
          is_letter: kind === 'letter',
          is_analys: kind === 'analyses',
        })
      }
      hasParticulars={!entry.is_letter && !entry.is_analys}
      onClose={onClose}
    >
      {({ text, kind }, set) => (
        <>
          <SegmentedControl
            value={kind}
            onChange={(chosen) => set({ kind: chosen })}
            data={[
              { value: 'ordonnance', label: t('editPrescription.kindOrdonnance', 'Ordonnance') },
              { value: 'letter', label: t('editPrescription.kindLetter', 'Lettre') },
              { value: 'analyses', label: t('editPrescription.kindAnalyses', 'Analyses') },
            ]}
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
      render={() =>
        'items' in stored
          ? renderMedicationsPrescription(stored, context)
          : renderTextPrescription(stored, context)
      }
    />
  );
}
