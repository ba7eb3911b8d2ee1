/*
 * Fills a doctor's form from an entry of the directory. What is typed goes through useFound to the
 * directory search, and the matches come back as entries that Found draws. A chosen entry is
 * renamed from the directory's short keys to the form's field names and handed to onChoose. The
 * eHealth id needs a second request, so one choice can call onChoose twice.
 */
import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { specialtyForText } from '#shared/doctors/specialities.ts';
import { type AnswerOf, makeRequest, useAnswer } from '../data/operations.ts';
import { SearchSelect } from '../ui/forms/search-select.tsx';
import type { DoctorValues } from './doctor-form.tsx';

type Entry = NonNullable<AnswerOf<'search-doctor-directory'>>[0];

/** Searches the national directory of doctors, to fill in the name and address. */
export function DirectoryField({
  onChoose,
}: {
  onChoose(found: Partial<DoctorValues> & { healthId: string }): void;
}) {
  const { t } = useTranslation();
  const { data: isPublished } = useAnswer('search-doctor-directory', { q: '' });
  // An empty list still counts as an answer and shows the field. Without data, as while loading,
  // nothing is drawn.
  if (!isPublished) return null;
  const choose = async (entry: Entry | null) => {
    if (!entry) return;
    const {
      t: title,
      n: name,
      s: surname,
      h_num: numeroRue,
      st: rue,
      p: codePostal,
      c: localite,
      sp,
    } = entry;
    // Only the first speciality of an entry is matched. If it isn't recognised, both specialty
    // keys are left out of the changes.
    const speciality = specialtyForText(sp[0] ?? '');
    const found = {
      ...{ title, name, surname, numeroRue, rue, codePostal, localite },
      ...(speciality && { specialty: speciality.value, specialty_text: speciality.label }),
    };
    // The details go out before the id is fetched, so the form doesn't wait for the second
    // request.
    onChoose({ ...found, healthId: '' });
    // A failed lookup counts as no id: the details stay, and the second onChoose is skipped.
    const healthId = await makeRequest('fetch-esante-doctor-id', { name, surname }).catch(() => null);
    if (healthId) onChoose({ healthId });
  };
  return (
    <SearchSelect
      label={t('addDoctorStep3Page.searchDoctor', 'Remplir depuis l’annuaire')}
      placeholder={t('addDoctorStep3Page.searchDoctorPlaceholder', 'Nom ou spécialité')}
      value={null}
      onChange={choose}
      useFound={useFound}
      keyOf={({ id }: Entry) => id}
      nameOf={({ t: title, n, s }) => `${title} ${s} ${n}`}
      show={(entry) => <Found entry={entry} />}
    />
  );
}

function useFound(q: string) {
  const { data, error } = useAnswer('search-doctor-directory', { q });
  return { data: data ?? undefined, error };
}

function Found({ entry: { t: title, n, s, sp, h_num, st, p, c } }: { entry: Entry }) {
  const line = (...parts: string[]) => parts.filter(Boolean).join(' ');
  // Empty parts are dropped at both levels, so no stray commas or spaces remain: number 5, street
  // "rue Haute", no postcode and town "Ville" give "5 rue Haute, Ville".
  const details = [...sp, line(h_num, st), line(p, c)].filter(Boolean).join(', ');
  return (
    <div>
      {line(title, s, n)}
      {details && (
        <Text size="xs" c="dimmed">
          {details}
        </Text>
      )}
    </div>
  );
}
