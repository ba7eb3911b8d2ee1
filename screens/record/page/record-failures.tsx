import { Button, Group, Text } from '@mantine/core';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { FixedDataMembers } from '#shared/records/aggregate.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { type Text as Label, text } from '../../data/text.ts';
import { askSamePerson } from '../../patients/practice/same-person.tsx';
import { useColleaguesFixedData } from '../store/colleagues.ts';
import { useRecordData } from '../store/record.ts';
import { ReadFailure } from './read-failure.tsx';

const fixedData = text('record.parts.fixedData', 'les données fixes');
const consultation = text('record.parts.consultation', 'la consultation en cours');
const partNames: Record<keyof FixedDataMembers, Label> = {
  fixedData,
  fixedDataTypes: fixedData,
  consultationDataTypes: consultation,
  autoSavings: consultation,
  fixedDataHistoryTypeIds: text('record.parts.versions', 'les anciennes versions des données fixes'),
  chronicTreatmentLists: text('record.parts.chronicLists', 'les listes de traitement chronique'),
};

/** Asks about the colleagues' cards that may be this patient's, since their records are left out until then. */
function DoubtfulCards({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const { data } = useAnswer('get-doubtful-colleague-cards', { patientId });
  const cards = (data?.colleagues ?? []).flatMap(({ patientIds, ...colleague }) =>
    patientIds.map((id) => ({ ...colleague, patientId: id })),
  );
  return cards.map((other) => (
    <Group key={`${other.doctorCode} ${other.patientId}`} role="status" gap="sm" py="xs">
      <Text size="sm">
        {t(
          'samePerson.atColleague',
          '{{doctor}} a sous ce matricule une fiche au nom un peu différent. Son dossier n’est pas affiché ici.',
          { doctor: other.doctorName },
        )}
      </Text>
      <Button
        size="compact-sm"
        variant="default"
        onClick={() => askSamePerson({ own: { doctorCode: doctor!, patientId }, other }).catch(notifyError)}
      >
        {t('addOrUpdatePatient.samePersonTitle', 'Est-ce la même personne ?')}
      </Button>
    </Group>
  ));
}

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
      <DoubtfulCards patientId={patientId} />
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
