/*
 * Draws the loaded picture onto a canvas at the given rotation, places the result in a page of
 * HTML, and gives that same HTML to the preview and the print panel, so both show one layout.
 * Ticking the checkbox rebuilds the HTML with the patient's details but reuses the encoded
 * picture. While the panel holds the lock, a request to close the dialog is ignored.
 */
import { Checkbox } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type HeaderItem, imagePages } from '#shared/documents/image-pages.ts';
import { fullName } from '#shared/documents/people.ts';
import { formatMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import { type Patient, usePatient } from '../../patients/current-patient.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';

interface Props {
  /** A picture that has loaded. */
  image: HTMLImageElement;
  isPhoto: boolean;
  name: string;
  /** Degrees, a multiple of 90. */
  rotation: number;
  patientId: number | null;
  onClose(): void;
}

/** Prints a picture on an A4 page, on request under a line that names the patient. */
export function ImagePrintDialog({ image, isPhoto, name, rotation, patientId, onClose }: Props) {
  const { t } = useTranslation();
  const patient = usePatient(patientId).data;
  const [addsPatient, setAddsPatient] = useState(false);
  const [isLocked, setLocked] = useState(false);
  // Encoding a large picture is slow, so it is redone only when the picture or its rotation
  // changes, not when the checkbox does. PNG loses nothing and ignores the quality of 0.92, which
  // counts for JPEG alone.
  const turned = useMemo(
    () => rotate(image, rotation).toDataURL(isPhoto ? 'image/jpeg' : 'image/png', 0.92),
    [image, rotation, isPhoto],
  );
  const html = imagePages([turned], { header: addsPatient && patient ? headerOf(patient, t) : [] });
  return (
    <Dialog
      size="sheet"
      title={t('imagePrint.title', 'Imprimer l’image')}
      onClose={() => isLocked || onClose()}
    >
      <SheetsWithPanel>
        <SheetPreview html={html} />
        <PrintPanel paper={async () => ({ html, fileName: name })} onPrinted={onClose} setLocked={setLocked}>
          <Checkbox
            label={t('imagePrint.addPatientData', 'Ajouter les données du patient')}
            disabled={!patient}
            checked={addsPatient}
            onChange={({ currentTarget }) => setAddsPatient(currentTarget.checked)}
          />
        </PrintPanel>
      </SheetsWithPanel>
    </Dialog>
  );
}

/**
 * An item whose value is empty is dropped with its label, so a placeholder matricule leaves no
 * bare "Matricule :" on the page.
 */
const headerOf = (patient: Patient, t: TFunction): HeaderItem[] =>
  [
    { label: t('imagePrint.patient', 'Patient :'), value: fullName(patient), strong: true },
    { label: t('imagePrint.birthDate', 'Date de naissance :'), value: printedDay(patient.birth_date) },
    {
      label: t('imagePrint.matricule', 'Matricule :'),
      value: isPlaceholder(patient.matricule) ? '' : formatMatricule(patient.matricule),
    },
  ].filter(({ value }) => value);

function rotate(image: HTMLImageElement, degrees: number): HTMLCanvasElement {
  const { naturalWidth: width, naturalHeight: height } = image;
  const canvas = document.createElement('canvas');
  // The remainder is non-zero at 90 and 270 degrees, where the sides swap: a picture of 4000 ×
  // 3000 gets a canvas of 3000 × 4000. The size is set before drawing because setting it clears
  // the canvas and its transform.
  [canvas.width, canvas.height] = degrees % 180 ? [height, width] : [width, height];
  const context = canvas.getContext('2d')!;
  // The origin moves to the middle of the canvas, so that the turn keeps the picture centred. The
  // picture is then drawn around that point with its own, unswapped sides.
  context.translate(canvas.width / 2, canvas.height / 2);
  context.rotate((degrees * Math.PI) / 180);
  context.drawImage(image, -width / 2, -height / 2, width, height);
  return canvas;
}
