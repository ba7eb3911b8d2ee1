/*
 * Shows one checkbox per document category, grouped into sections, and stores which categories are
 * sent to the patient's app. The stored choice comes from one query and the doctor's details from
 * another, which only decides which groups are listed. Ticking or unticking a box sends the
 * complete record of choices, not just the changed category, and a successful save reads the
 * stored choice again. While a save is pending, the boxes show the values being sent and ignore
 * further clicks.
 */
import { Checkbox, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { isParamedical } from '#shared/doctors/specialities.ts';
import type { MobileDocumentCategory } from '#shared/files/mobile-categories.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text, type Text as Wording } from '../../data/text.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';

/**
 * The `Record` type makes the compiler demand a wording for each category, so one added to the
 * shared type fails the type check until it is named here. The groups below have no such check: a
 * category left out of them simply gets no checkbox.
 */
const names: Record<MobileDocumentCategory, Wording> = {
  medications: text('patientMobileDocumentsPage.category.medications', 'Ordonnances de médicaments'),
  analyses: text('patientMobileDocumentsPage.category.analyses', 'Prescriptions d’analyses'),
  texts: text('patientMobileDocumentsPage.category.texts', 'Ordonnances en texte libre et lettres'),
  regiboxPdf: text('patientMobileDocumentsPage.category.regiboxPdf', 'Comptes rendus en PDF'),
  regiboxLabData: text('patientMobileDocumentsPage.category.regiboxLabData', 'Valeurs des résultats'),
  scans: text('patientMobileDocumentsPage.category.scans', 'Documents scannés'),
  uploads: text('patientMobileDocumentsPage.category.uploads', 'Fichiers ajoutés au dossier'),
  remarkable: text('patientMobileDocumentsPage.category.remarkable', 'Notes de la tablette reMarkable'),
};

interface CategoryGroup {
  title: Wording;
  categories: MobileDocumentCategory[];
}

/**
 * Shared by both lists below: unchanged for doctors, and with 'texts' put in front for paramedical
 * professions.
 */
const documents: CategoryGroup = {
  title: text('patientMobileDocumentsPage.group.documents', 'Documents'),
  categories: ['scans', 'uploads', 'remarkable'],
};
const doctorGroups: CategoryGroup[] = [
  {
    title: text('patientMobileDocumentsPage.group.prescriptions', 'Prescriptions'),
    categories: ['medications', 'analyses', 'texts'],
  },
  {
    title: text('notificationsPage.sources.lab', 'Laboratoire'),
    categories: ['regiboxPdf', 'regiboxLabData'],
  },
  documents,
];
/**
 * The spread keeps the title and replaces the categories, which gives 'texts', 'scans', 'uploads',
 * 'remarkable' under one heading. `documents` itself stays as it is.
 */
const paramedicalGroups: CategoryGroup[] = [{ ...documents, categories: ['texts', ...documents.categories] }];

/** Which documents go to the patient's app by themselves. Nothing can be ticked until the stored choice is read. */
export function PatientMobileDocumentsPage() {
  const { t } = useTranslation();
  const stored = useAnswer('get-patient-mobile-documents', {});
  const doctor = useAnswer('get-doctor', {}).data;
  // The boxes fall back to `stored` once the save is no longer pending, so it has to be read
  // again.
  const save = useAction('set-patient-mobile-documents', { onSuccess: () => stored.refetch() });
  // While the doctor's details are still loading, `doctor` is undefined and the full list is used.
  const groups = doctor && isParamedical(doctor) ? paramedicalGroups : doctorGroups;
  return (
    <SettingsPage>
      <Text c="dimmed">
        {t(
          'patientMobileDocumentsPage.description',
          'Les catégories cochées sont envoyées automatiquement dans l’application mobile du patient. Ce réglage s’applique aux envois futurs : les documents déjà reçus restent sur le téléphone du patient.',
        )}
      </Text>
      <Answered by={stored}>
        {(settings) =>
          groups.map(({ title, categories }) => (
            <Section key={title.key} title={t(title.key, title.french)}>
              {categories.map((category) => (
                <Checkbox
                  key={category}
                  data-testid={`pmd-${category}`}
                  label={t(names[category].key, names[category].french)}
                  checked={(save.isPending ? save.variables.value : settings)[category] === true}
                  // Not `disabled`, which would drop the focus.
                  aria-disabled={save.isPending}
                  onChange={({ currentTarget }) =>
                    save.isPending ||
                    save.mutate({ value: { ...settings, [category]: currentTarget.checked } })
                  }
                />
              ))}
            </Section>
          ))
        }
      </Answered>
    </SettingsPage>
  );
}
