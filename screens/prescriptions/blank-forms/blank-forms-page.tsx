/*
 * Offers blank forms as large buttons and prints the one that was chosen. The two prescriptions
 * are rendered straight from the blank context, whereas the vaccine order first passes through a
 * modal where it is filled in. All of them end in the same state, `shown`, which opens the preview
 * with its print panel.
 */
import { Button, SimpleGrid, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PrintedDoctor } from '#shared/documents/people.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import { vaccineOrderTitle } from '#shared/documents/vaccine-order.ts';
import { renderPracticeSheet, renderPrescription } from '#shared/prescriptions/pages.ts';
import type { PrescriptionHead } from '#shared/prescriptions/prescription.ts';
import { useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { VaccineOrderModal } from './vaccine-order-modal.tsx';

/**
 * The renderers expect a head even when there is nothing to put in it, so this one has every date
 * and number null and its texts and lists empty.
 */
const noHead: PrescriptionHead = {
  created_at: null,
  valid_until: null,
  incident_number: null,
  incident_date: null,
  particularites: [],
  remarques: '',
};

/** Prints forms without a patient, for a doctor who fills them in by hand. */
export function BlankFormsPage() {
  const { t } = useTranslation();
  const blank = useAnswer('get-blank-document-context', {});
  const [shown, setShown] = useState<PrintedDocument>();
  // Holds the doctor as long as the vaccine order is open. Closing the preview leaves this state
  // alone, so the modal is still there with its entries and can be corrected and previewed again.
  const [orderer, setOrderer] = useState<PrintedDoctor>();
  // Set by the print panel. While it is true, closing the preview does nothing, so the sheet stays
  // until the panel unlocks it.
  const [isPrinting, setPrinting] = useState(false);
  const card = (title: string, open: () => void) => (
    <Button
      variant="default"
      h="auto"
      mih="7rem"
      p="md"
      styles={{ label: { whiteSpace: 'normal', lineHeight: 1.3 } }}
      onClick={open}
    >
      {title}
    </Button>
  );
  // Renders at the click, not before. The button's title replaces the document's own and so
  // becomes the dialog's title and, without its ' :', the file name: 'Ordonnance médicale :
  // Médicaments…' gives 'Ordonnance médicale Médicaments…'. Windows allows no colon in file names.
  const prescription = (title: string, render: () => PrintedDocument) =>
    card(title, () => setShown({ ...render(), title }));
  // Preview and printer get this same string, so what is printed is what was shown.
  const html = shown && printable(shown);
  return (
    <SettingsPage>
      <Text c="dimmed">
        {t('blankFormsPage.description', 'Imprimez un formulaire vierge, sans données du patient.')}
      </Text>
      <Answered by={blank}>
        {(context) => (
          <SimpleGrid cols={3} mt="md">
            {prescription(
              'Ordonnance médicale : Médicaments, aliments médicaux et dispositifs médicaux',
              () => renderPrescription(null, noHead, { blocks: [], text: '' }, context),
            )}
            {prescription('Ordonnance Médicale (ancien format)', () =>
              renderPracticeSheet(noHead, '', context),
            )}
            {card(vaccineOrderTitle, () => setOrderer(context.doctor))}
          </SimpleGrid>
        )}
      </Answered>
      {orderer && (
        <VaccineOrderModal doctor={orderer} onPreview={setShown} onClose={() => setOrderer(undefined)} />
      )}
      {html && (
        <Dialog size="sheet" title={shown.title} onClose={() => isPrinting || setShown(undefined)}>
          <SheetsWithPanel>
            <SheetPreview html={html} />
            <PrintPanel
              paper={async () => ({ html, fileName: shown.title.replace(' :', '') })}
              setLocked={setPrinting}
              onPrinted={() => {
                // Unlike closing the preview, printing ends the vaccine order too: its modal
                // unmounts and the entries are gone.
                setShown(undefined);
                setOrderer(undefined);
              }}
            />
          </SheetsWithPanel>
        </Dialog>
      )}
    </SettingsPage>
  );
}
