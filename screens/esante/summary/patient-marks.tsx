import { ActionIcon } from '@mantine/core';
import { IconReportMedical } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { awaitNextField } from '../../ui/pages/awaited-page.ts';
import { AdultPatientSummaryEditor } from './editor.tsx';

interface Props {
  patientId: number;
}

/** Opens the patient's summary from his record, and starts one. */
export function SummaryButton({ patientId }: Props) {
  const { t } = useTranslation();
  const [editor, open] = useEditor(patientId);
  const label = t('adultPatientSummary.title', 'Résumé patient adulte');
  if (!usePermission('patients.profile')) return null;
  return (
    <>
      <ActionIcon aria-label={label} title={label} onClick={open}>
        <IconReportMedical size={18} />
      </ActionIcon>
      {editor}
    </>
  );
}

/** Before the tab of a patient who has a summary. */
export function SummaryMark({ patientId }: Props) {
  const { t } = useTranslation();
  const enabled = usePermission('patients.profile');
  const { data } = useAnswer('has-adult-patient-summary', { patientId }, { enabled });
  const [editor, open] = useEditor(patientId);
  return (
    <>
      {data?.exists && (
        <ActionIcon
          size="sm"
          aria-label={t('adultPatientSummary.openBadge', 'Ouvrir le résumé patient adulte')}
          title={t('adultPatientSummary.title', 'Résumé patient adulte')}
          // Whoever was typing goes on there once the summary is closed.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            // Another patient may be on screen: no word that follows may go into his record.
            awaitNextField();
            open();
          }}
        >
          <IconReportMedical size={14} />
        </ActionIcon>
      )}
      {editor}
    </>
  );
}

function useEditor(patientId: number) {
  const [isOpen, setOpen] = useState(false);
  const editor = isOpen && <AdultPatientSummaryEditor patientId={patientId} onClose={() => setOpen(false)} />;
  return [editor, () => setOpen(true)] as const;
}
