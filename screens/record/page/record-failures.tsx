import { useTranslation } from 'react-i18next';
import type { FixedDataMembers } from '#shared/records/aggregate.ts';
import { type Text, text } from '../../data/text.ts';
import { useColleaguesFixedData } from '../store/colleagues.ts';
import { useRecordData } from '../store/record.ts';
import { ReadFailure } from './read-failure.tsx';

const fixedData = text('record.parts.fixedData', 'les données fixes');
const consultation = text('record.parts.consultation', 'la consultation en cours');
const partNames: Record<keyof FixedDataMembers, Text> = {
  fixedData,
  fixedDataTypes: fixedData,
  consultationDataTypes: consultation,
  autoSavings: consultation,
  fixedDataHistoryTypeIds: text('record.parts.versions', 'les anciennes versions des données fixes'),
  chronicTreatmentLists: text('record.parts.chronicLists', 'les listes de traitement chronique'),
};

/** Names the parts and the colleagues that couldn't be read. The history reports its own. */
export function RecordFailures({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const own = useRecordData(patientId);
  const others = useColleaguesFixedData(patientId);
  const parts = own.error
    ? [consultation, fixedData]
    : (own.data?.failed ?? []).map((member) => partNames[member]);
  const colleagues = others.error
    ? [t('record.parts.colleagues', 'vos confrères')]
    : (others.data?.failed ?? []).map(({ doctorName }) => doctorName);
  return (
    <>
      {parts.length > 0 && (
        <ReadFailure
          part={[...new Set(parts)].map(({ key, french }) => t(key, french)).join(', ')}
          retry={own.refetch}
        />
      )}
      {colleagues.length > 0 && (
        <ReadFailure
          part={t('record.parts.ofColleagues', 'les données fixes chez {{names}}', {
            names: colleagues.join(', '),
          })}
          retry={others.refetch}
        />
      )}
    </>
  );
}
