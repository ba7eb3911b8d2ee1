/*
 * Turns label text and settings into HTML and hands it to the printing code with the matching page
 * size. The dialog calls `printPatientLabel` with its own choices; the path without a dialog reads
 * the stored ones first and then joins it.
 */
import i18next from 'i18next';
import {
  type LabelOrientation,
  labelPageSize,
  labelSettingsOf,
  type PatientLabelPrintSettings,
  patientLabelHtml,
} from '#shared/documents/patient-label.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, fetchAnswer } from '../../data/operations.ts';
import { DEFAULT_PRINTER, printDocument } from '../../ui/print/fast-print.ts';

interface LabelJob {
  labelContent: string;
  settings: PatientLabelPrintSettings;
  orientation: LabelOrientation;
  printerSelection: string;
  copies: number;
}

/**
 * Used for the preview and for the print, so that both come from the same markup.
 */
export const labelHtml = (text: string, settings: PatientLabelPrintSettings, orientation: LabelOrientation) =>
  patientLabelHtml(
    text,
    i18next.t('patientLabelPrint.printTitle', 'Étiquette du patient'),
    settings,
    orientation,
  );

export async function printPatientLabel(job: LabelJob, doctor: string | undefined): Promise<void> {
  const { labelContent, settings, orientation, printerSelection, copies } = job;
  const html = labelHtml(labelContent, settings, orientation);
  const pageSize = labelPageSize(orientation);
  // Other outcomes than "printed" end without a message here, while a rejection passes to the
  // caller.
  const outcome = await printDocument({ html, printerSelection, copies, pageSize, noScale: true }, doctor);
  if (outcome === 'printed')
    notifySuccess(i18next.t('patientLabelPrint.printed', 'L’étiquette est envoyée à l’imprimante.'));
}

/** Prints one label without a dialog. Defaults stand in for settings that can't be read. */
export async function printLabelAsStored(
  labelContent: string,
  config: AnswerOf<'get-printers-config'>,
  doctor: string | undefined,
): Promise<void> {
  // A failed read becomes null, so a label is still printed. The printer configuration gets no
  // such fallback: the caller must have it already.
  const stored = await fetchAnswer('get-patient-label-print-settings', {}, doctor).catch(() => null);
  const { orientation } = config.settings.label;
  const printerSelection = config.label ?? DEFAULT_PRINTER;
  await printPatientLabel(
    { labelContent, settings: labelSettingsOf(stored), orientation, printerSelection, copies: 1 },
    doctor,
  );
}
