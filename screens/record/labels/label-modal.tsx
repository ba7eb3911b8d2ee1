/*
 * Previews a label in a frame and sends it to the printer with the options chosen here. The label
 * options come from a shared hook, which also stores changes to them, while the number of copies
 * lives in this dialog and is lost when it closes. Preview and print job are fed the same text,
 * settings and orientation, so a changed option shows in the frame before it is printed. Printing
 * ends with the dialog closing.
 */
import { Button, Center, Group, Select, SimpleGrid, Stack } from '@mantine/core';
import { IconChevronDown, IconChevronRight } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { labelPageSize } from '#shared/documents/patient-label.ts';
import { notifyError } from '../../data/notifications.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Loading } from '../../ui/pages/states.tsx';
import { CopiesSelect, PrinterSelect } from '../../ui/print/printer-controls.tsx';
import { LabelFontFields, PrintImmediatelyField, useLabelOptions } from './label-options.tsx';
import { labelHtml, printPatientLabel } from './print-label.ts';

/** Shows a label at its true size. Enter prints it. */
export function PatientLabelPrintModal({ text, onClose }: { text: string; onClose(): void }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // Passed on whole to the field components below, so that they and the preview work on one state.
  // A second call of the hook would have choices of its own, which the preview wouldn't follow.
  const options = useLabelOptions();
  const { settings, orientation, printer, isLoading } = options;
  const [copies, setCopies] = useState(1);
  const [isMoreShown, setMoreShown] = useState(false);
  // The dialog closes after a failure as well as a success, so an error has to appear as a
  // notification rather than in here.
  const print = useMutation({
    mutationFn: () =>
      printPatientLabel(
        { labelContent: text, settings, orientation, printerSelection: printer, copies },
        doctor,
      ),
    onError: notifyError,
    onSettled: onClose,
  });
  // In millimetres, for the frame and also for the loading placeholder, which thus takes the
  // height the label will have.
  const { width, height } = labelPageSize(orientation);
  // Closing is ignored while a print is under way. The frame's sandbox doesn't allow scripts, so
  // none in the label's HTML would run, and its tab index keeps it out of the keyboard's path. The
  // print button is merely marked as disabled while loading and still receives clicks, so its
  // handler has to check `isLoading` itself.
  return (
    <Dialog
      size="form"
      title={t('patientLabelPrint.modalTitle', 'Imprimer une étiquette')}
      onClose={() => print.isPending || onClose()}
    >
      <Stack gap="lg">
        {isLoading ? (
          <Loading height={`${height}mm`} />
        ) : (
          <Center pt={2}>
            <iframe
              title={t('printers.preview', 'Aperçu')}
              sandbox="allow-same-origin"
              tabIndex={-1}
              srcDoc={labelHtml(text, settings, orientation)}
              style={{ width: `${width}mm`, height: `${height}mm`, border: 0, outline: '1px dashed gray' }}
            />
          </Center>
        )}
        <Button
          variant="subtle"
          w="fit-content"
          aria-expanded={isMoreShown}
          leftSection={isMoreShown ? <IconChevronDown size={16} /> : <IconChevronRight size={16} />}
          onClick={() => setMoreShown(!isMoreShown)}
        >
          {t('patientLabelPrint.more', 'Plus d’options')}
        </Button>
        {isMoreShown && (
          <SimpleGrid cols={3} verticalSpacing="lg">
            <PrinterSelect
              label={t('printers.labelPrinter', 'Imprimante d’étiquettes')}
              usual={t('printers.ofDocuments', 'Celle des documents')}
              value={printer}
              onChange={options.setPrinter}
            />
            <CopiesSelect value={copies} onChange={setCopies} />
            <Select
              label={t('patientLabelPrint.orientation', 'Orientation')}
              allowDeselect={false}
              value={orientation}
              data={[
                { value: 'horizontal', label: t('patientLabelPrint.orientationHorizontal', 'Horizontale') },
                { value: 'vertical', label: t('patientLabelPrint.orientationVertical', 'Verticale') },
              ]}
              onChange={(value) =>
                options.setFeed({ orientation: value === 'vertical' ? value : 'horizontal' })
              }
            />
            <LabelFontFields options={options} />
          </SimpleGrid>
        )}
        <Group>
          <PrintImmediatelyField options={options} />
          <Button variant="default" ml="auto" disabled={print.isPending} onClick={onClose}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          {/* A disabled button couldn't take the focus while the settings load. */}
          <Button
            data-autofocus
            aria-disabled={isLoading}
            loading={print.isPending}
            onClick={() => isLoading || print.mutate()}
          >
            {t('commonButtons.print', 'Imprimer')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
