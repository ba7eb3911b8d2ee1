/*
 * Shows the settings of the practice named in the route and saves changes to its reasons and
 * specialities as soon as they are chosen. The id is checked first; the sections below it then
 * each ask for their own data, so one can fail or load while the others work. The information
 * section opens a form for editing. The speciality selects keep no local state: they show what the
 * answers contain and send the full new selection on each change.
 */
import { Button, MultiSelect, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Navigate, useParams } from 'react-router';
import type { AgendaPractice, PracticeReason, PracticeSpeciality } from '#shared/agenda/practice.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';
import { PracticeForm } from './practice-form.tsx';
import { PracticeInfoView } from './practice-info.tsx';
import { AppointmentReasonCards } from './reason-cards.tsx';
import { usePracticeReasons } from './reason-store.ts';

/** One practice of the online agenda: what patients see, its reasons and its specialities. */
export function PracticeSettingsPage() {
  // A missing or non-numeric parameter becomes NaN, and NaN > 0 is false. `isFinite` is there for
  // the text "Infinity", which would pass the first test. With `replace`, the bad address doesn't
  // stay in the history, where going back would only redirect again.
  const id = Number(useParams().practiceId);
  return id > 0 && Number.isFinite(id) ? (
    <Practice practiceId={id} />
  ) : (
    <Navigate to="/settings/doctor-settings" replace />
  );
}

function Practice({ practiceId }: { practiceId: number }) {
  const { t } = useTranslation();
  const practice = useAnswer('agenda-practice', { practiceId });
  // While the practice is loading, or if its name is blank, the title is undefined instead of an
  // empty string.
  return (
    <SettingsPage title={practice.data?.practiceName.trim() || undefined}>
      <Section title={t('doctorSettings.practiceInfo', 'Informations du cabinet')} wide>
        <Answered by={practice}>{(found) => <PracticeInformation practice={found} withName />}</Answered>
      </Section>
      <PracticeReasons practiceId={practiceId} />
      <PracticeSpecialities practiceId={practiceId} />
    </SettingsPage>
  );
}

/**
 * The form is mounted only while editing. Since it copies the practice on mounting, each opening
 * starts from the current values, and a cancelled edit leaves nothing behind.
 */
export function PracticeInformation(props: { practice: AgendaPractice; withName?: boolean }) {
  const { t } = useTranslation();
  const [isEditing, setEditing] = useState(false);
  return (
    <>
      <PracticeInfoView practice={props.practice} />
      <Button variant="default" w="fit-content" onClick={() => setEditing(true)}>
        {t('doctorSettings.editPractice', 'Modifier le cabinet')}
      </Button>
      {isEditing && <PracticeForm {...props} onClose={() => setEditing(false)} />}
    </>
  );
}

function PracticeReasons({ practiceId }: { practiceId: number }) {
  const { t } = useTranslation();
  const store = usePracticeReasons(practiceId);
  // This answer is deliberately not wrapped in `Answered`: the reasons stay usable while it loads
  // or after it fails, and only the speciality selects are absent.
  const specialities = useAnswer('practice-specialities', { practiceId });
  // An error appears above the cards with a retry. `beside` gives null for both undefined data and
  // an empty list, so no card shows a select without choices.
  return (
    <Section title={t('doctorSettings.appointmentReasons', 'Motifs de rendez-vous')} wide="full">
      <Text c="dimmed">
        {t(
          'doctorSettings.reasonsGuidance',
          'Le patient choisit un motif. Il fixe la durée du rendez-vous et les règles de réservation.',
        )}
      </Text>
      {specialities.error && <Failed error={specialities.error} retry={specialities.refetch} />}
      <AppointmentReasonCards
        isOnline
        store={store}
        beside={(reason) =>
          specialities.data?.length ? (
            <ReasonSpecialities {...{ practiceId, reason }} offered={specialities.data} />
          ) : null
        }
      />
    </Section>
  );
}

/** Two doctors' entries of one speciality are chosen together. */
function ReasonSpecialities(props: {
  practiceId: number;
  /**
   * Only the id is certain to be there; `specialities` may be absent, which counts as none chosen.
   */
  reason: { id: number } & Partial<PracticeReason>;
  offered: readonly PracticeSpeciality[];
}) {
  const { practiceId, reason, offered } = props;
  const { t } = useTranslation();
  const assign = useAction('update-practice-reason-specialities');
  const isChosen = (id: number) => reason.specialities?.some((each) => each.id === id);
  // Keyed by `specialityId`, so entries of several doctors for one speciality collapse into one
  // option. Keys are strings because `MultiSelect` works with string values.
  const byCatalogue = new Map(offered.map((each) => [String(each.specialityId), each.name]));
  // One chosen entry is enough for the speciality to show as chosen. Two chosen entries give the
  // same value twice, hence the `Set` below.
  const stored = offered.filter(({ id }) => isChosen(id)).map(({ specialityId }) => String(specialityId));
  return (
    <MultiSelect
      searchable
      hidePickedOptions
      label={t('doctorSettings.specialities', 'Spécialités')}
      placeholder={t('doctorSettings.select', 'Choisir')}
      data={[...byCatalogue].map(([value, label]) => ({ value, label }))}
      value={[...new Set(stored)]}
      disabled={assign.isPending}
      onChange={(chosen) => {
        // Turns each chosen speciality back into all its entries. With entries 7 and 9 both of
        // speciality 3, choosing "3" gives [7, 9].
        const practiceSpecialityIds = offered
          .filter(({ specialityId }) => chosen.includes(String(specialityId)))
          .map(({ id }) => id);
        // The complete selection is sent, not the difference, and an empty one clears it. The
        // select is disabled until the save is over, as its value still comes from the stored
        // reason.
        assign.mutate({ practiceId, id: reason.id, practiceSpecialityIds });
      }}
    />
  );
}

/** By name: a speciality that two doctors have is one choice, and offers both. */
function PracticeSpecialities({ practiceId }: { practiceId: number }) {
  const { t } = useTranslation();
  // What the doctors have and what the practice already offers come as two answers, and both are
  // needed before the select can be drawn.
  const available = useAnswer('available-practice-specialities', { practiceId });
  const offered = useAnswer('practice-specialities', { practiceId });
  const save = useAction('update-practice-specialities');
  return (
    <Section title={t('doctorSettings.practiceSpecialities', 'Spécialités du cabinet')}>
      <Answered by={available}>
        {(ofDoctors) => (
          <Answered by={offered}>
            {(current) => {
              // The current ones are added so that a speciality already offered remains among the
              // options even if it is not in the doctors' list. An entry can therefore occur
              // twice.
              const all = [...ofDoctors, ...current];
              return (
                <MultiSelect
                  searchable
                  hidePickedOptions
                  label={t(
                    'doctorSettings.selectSpecialitiesDescription',
                    'Ce que les patients trouvent chez vous',
                  )}
                  placeholder={t('doctorSettings.select', 'Choisir')}
                  data={[...new Set(all.map(({ name }) => name))]}
                  value={[...new Set(current.map(({ name }) => name))]}
                  disabled={save.isPending}
                  onChange={(names) => {
                    // Options are plain names here, so a name selects every entry that bears it,
                    // from either list.
                    const chosen = all.filter(({ name }) => names.includes(name));
                    // Removes the repeats that come from joining the lists. If one name has entry
                    // 4 in both lists and entry 8 in the doctors' list, the ids 4, 8, 4 become [4,
                    // 8].
                    const doctorSpecialityIds = [
                      ...new Set(chosen.map(({ doctorSpecialityId }) => doctorSpecialityId)),
                    ];
                    save.mutate({ practiceId, doctorSpecialityIds });
                  }}
                />
              );
            }}
          </Answered>
        )}
      </Answered>
    </Section>
  );
}
