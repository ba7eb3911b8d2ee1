/*
 * Holds the dialogs that print a new lab request, reprint a stored one and edit a stored one. Both
 * print dialogs draw their pages with renderLabPrescription, so a reprint takes the same path as
 * the first print. Only analyses with a code id make a request: the new dialog drops the others,
 * and the edit dialog asks for at least one.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageContext } from '#shared/documents/pages/context.ts';
import type { LabRequest } from '#shared/letters/lab-requests.ts';
import { renderLabPrescription } from '#shared/prescriptions/pages.ts';
import { type AnalysisBlock, headOf, type PrescriptionHead } from '#shared/prescriptions/prescription.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { useComposer } from '../../prescriptions/composer/store.ts';
import type { ComposerDialogProps } from '../../prescriptions/extension-points.ts';
import { PrescriptionEditModal } from '../../prescriptions/history/dialogs.tsx';
import { AnalysisLinesField } from '../../prescriptions/lines/analysis-lines.tsx';
import { comparableAnalyses, shownAnalyses } from '../../prescriptions/lines/versions.ts';
import { NewPrescriptionDialog, PrescriptionPrintDialog } from '../../prescriptions/print/print-dialog.tsx';

const known = (tests: readonly AnalysisBlock[]) => tests.filter(({ cnsCodeId }) => cnsCodeId);

/** Stores and prints the composer's analyses. */
export function NewLabRequestDialog({ patientId, onClose }: ComposerDialogProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const composer = useComposer(patientId);
  // Taken once when the dialog opens, so the pages shown and the request stored hold the same
  // analyses even if the composer changes meanwhile.
  const [analysesBlocks] = useState(() => known(composer.state.analyses));
  // Also made only once, so that repeated saves from this dialog go through the same issuer.
  const [issuer] = useState(() => composer.issuer());
  // The field particularites is taken out of the head and so isn't stored with a lab request. The
  // issuer gets both ways to store, an add and an update by id, and both carry the same body.
  function save({ particularites: _, ...head }: PrescriptionHead, storedId: number | null) {
    const body = { ...head, analysesBlocks };
    return issuer(['analyses'])(storedId, 'add-analyses', { patientId, ...body }, (id) =>
      request('update-analyses', { id, ...body, base: null }),
    );
  }
  // With staleTime 0 each opening asks for the next id again, as one fetched earlier may be taken
  // by now.
  return (
    <NewPrescriptionDialog
      {...{ patientId, save, onClose }}
      id={useAnswer('get-analyses-list-next-id', {}, { staleTime: 0 })}
      title={t('historyColumn.analyses', 'Analyses')}
      render={(id, head, context) => renderLabPrescription(id, head, analysesBlocks, context)}
    />
  );
}

interface StoredProps {
  stored: LabRequest;
  onClose(): void;
}

export function StoredLabRequestDialog({ stored, context, onClose }: StoredProps & { context: PageContext }) {
  const { t } = useTranslation();
  return (
    <PrescriptionPrintDialog
      {...{ context, onClose }}
      title={t('historyColumn.analyses', 'Analyses')}
      id={stored.id}
      head={headOf(stored)}
      render={(id, head, context) => renderLabPrescription(id, head, stored.tests, context)}
    />
  );
}

/**
 * The operation calls the list analysesBlocks, so write renames tests and copies the read-only
 * list. With one coded and one uncoded line, isComplete holds and both lines are sent.
 */
export function EditLabRequestDialog({ stored, onClose }: StoredProps) {
  const { t } = useTranslation();
  return (
    <PrescriptionEditModal
      {...{ stored, onClose }}
      title={t('editPrescription.editAnalyses', 'Modifier les analyses')}
      operation="update-analyses"
      contentOf={({ tests }: LabRequest): { tests: readonly AnalysisBlock[] } => ({ tests })}
      normalise={({ tests }) => ({ tests: comparableAnalyses(tests) })}
      write={({ tests, ...head }) => ({ id: stored.id, ...head, analysesBlocks: [...tests] })}
      describe={{ tests: { name: t('historyColumn.analyses', 'Analyses'), show: shownAnalyses } }}
      isComplete={({ tests }) => known(tests).length > 0}
    >
      {({ tests }, set) => (
        <AnalysisLinesField analyses={tests} onChange={(changed) => set({ tests: changed })} />
      )}
    </PrescriptionEditModal>
  );
}
