import { ActionIcon } from '@mantine/core';
import { IconReportMedical } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { AdultPatientSummaryEditor } from './editor.tsx';

interface Props {
  patientId: number;
}

/** Opens the patient's summary from his record, and starts one. */
export function SummaryButton({ patientId }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const label = t('adultPatientSummary.title', 'Résumé patient adulte');
  if (!usePermission('patients.profile')) return null;
  return (
    <>
      <ActionIcon aria-label={label} title={label} onClick={() => setOpen(true)}>
        <IconReportMedical size={18} />
      </ActionIcon>
      {isOpen && <AdultPatientSummaryEditor patientId={patientId} onClose={() => setOpen(false)} />}
    </>
  );
}

/** On the tab of a patient who has a summary. */
export function SummaryMark({ patientId }: Props) {
  const { t } = useTranslation();
  const enabled = usePermission('patients.profile');
  const { data } = useAnswer('has-adult-patient-summary', { patientId }, { enabled });
  const label = t('adultPatientSummary.hasSummary', 'A un résumé patient');
  return data?.exists ? <IconReportMedical size={14} role="img" aria-label={label} /> : null;
}
