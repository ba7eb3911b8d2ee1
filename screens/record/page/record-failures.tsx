/*
 * Tells the doctor what is absent from the record on screen, or from a text made out of it. Three
 * sources are drawn one after another: colleagues' cards whose identity is in doubt, parts of the
 * doctor's own record that failed, and colleagues whose fixed data failed. RecordFailures shows
 * them all for the whole record, while NotesMissingInText narrows them to the types that a text
 * tells. Without anything to report, they take no room.
 */
import { Button, Group, Text } from '@mantine/core';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { FixedDataMembers } from '#shared/records/aggregate.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { type Text as Label, text } from '../../data/text.ts';
import { askSamePerson } from '../../patients/practice/same-person.tsx';
import { NotesElsewhereLines, useNotesElsewhere } from '../fixed-data/notes-elsewhere.tsx';
import { useColleaguesFixedData } from '../store/colleagues.ts';
import { useRecordData } from '../store/record.ts';
import { ReadFailure } from './read-failure.tsx';

const fixedData = text('record.parts.fixedData', 'les données fixes');
const consultation = text('record.parts.consultation', 'la consultation en cours');
/**
 * Several parts share one label object, which lets OwnFailures remove repeats by identity: if
 * fixedData and fixedDataTypes both fail, "les données fixes" is named once.
 */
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
  // Makes one entry per card and not per colleague: a colleague with two possible cards gives two
  // questions. Before the answer arrives the list is empty.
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

type Part = keyof FixedDataMembers;

function OwnFailures({ patientId, only }: { patientId: number; only?: readonly Part[] }) {
  const { t } = useTranslation();
  const { data, error, refetch } = useRecordData(patientId);
  // If the whole read failed, there is no list of failed parts, so these two stand for it and name
  // the consultation and the fixed data.
  const failed: readonly Part[] = error ? ['autoSavings', 'fixedData'] : (data?.failed ?? []);
  // Without "only", every failed part is named. With it, failures that don't concern the text are
  // left out.
  const names = failed.filter((part) => !only || only.includes(part)).map((part) => partNames[part]);
  return (
    names.length > 0 && (
      <ReadFailure
        part={[...new Set(names)].map(({ key, french }) => t(key, french)).join(', ')}
        retry={refetch}
      />
    )
  );
}

function ColleagueFailures({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { data, error, refetch } = useColleaguesFixedData(patientId);
  // A failure of the whole request can't be pinned on anyone, so it speaks of the colleagues in
  // general. Otherwise the doctors whose data failed are listed by name.
  const names = error
    ? [t('record.parts.colleagues', 'vos confrères')]
    : (data?.failed ?? []).map(({ doctorName }) => doctorName);
  return (
    names.length > 0 && (
      <ReadFailure
        part={t('record.parts.ofColleagues', 'les données fixes chez {{names}}', { names: names.join(', ') })}
        retry={refetch}
      />
    )
  );
}

/** Names the parts and the colleagues that couldn't be read. The history reports its own. */
export const RecordFailures = ({ patientId }: { patientId: number }) => (
  <>
    <DoubtfulCards patientId={patientId} />
    <OwnFailures patientId={patientId} />
    <ColleagueFailures patientId={patientId} />
  </>
);

interface ToldNotes {
  patientId: number;
  /** The types of fixed data that a text tells. */
  typeIds: readonly number[];
  /** Whether it also tells what the colleagues note. */
  isOfAll: boolean;
}

/** Names what such a text lacks: an empty place in it would say that there is nothing to note. */
export function NotesMissingInText({ patientId, typeIds, isOfAll }: ToldNotes) {
  // Called before the return below, since hooks must run in the same order at each drawing, also
  // when typeIds is empty.
  const elsewhere = useNotesElsewhere(patientId, ...typeIds);
  // A text that tells no fixed data can't lack any, so it gets no warning.
  if (!typeIds.length) return null;
  // The chronic treatment lists matter only to a text that tells that type. For other types, their
  // failure would be a false alarm.
  const lists: Part[] = typeIds.includes(CHRONIC_TREATMENT_TYPE) ? ['chronicTreatmentLists'] : [];
  return (
    <>
      <OwnFailures patientId={patientId} only={['fixedData', 'fixedDataTypes', ...lists]} />
      {isOfAll && (
        <>
          <ColleagueFailures patientId={patientId} />
          <DoubtfulCards patientId={patientId} />
          <NotesElsewhereLines notes={elsewhere} />
        </>
      )}
    </>
  );
}
