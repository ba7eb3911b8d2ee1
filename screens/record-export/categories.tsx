/*
 * Sorts what a patient's file can contain into titled groups and draws one group as checkboxes.
 * Fixed sections and the data types passed in end up as the same kind of category, told apart by
 * their keys, so the page can keep its choice as a plain list of strings. Whether a section can go
 * into a Word document decides both its group and whether its box is disabled for that format.
 */
import { Box, Checkbox, SimpleGrid, Text } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { type DossierSectionKey, dossierSectionKeys, isWordSection } from '#shared/files/dossier.ts';
import { labelOfKind } from '../documents/kinds.ts';

export interface Category {
  /** A section's key, or "fixed:ID" or "consultation:ID" for a data type. */
  key: string;
  label: string;
  /**
   * Left undefined for data types, which are thus offered in both formats.
   */
  isPdfOnly?: boolean;
}

export interface CategoryGroup {
  title: string;
  categories: Category[];
}

type Types = readonly { id: number; name: string }[];

/**
 * A group without categories is dropped, so no bare title appears for a practice without
 * consultation types, for example.
 */
export function categoryGroups(t: TFunction, fixedTypes: Types, consultationTypes: Types): CategoryGroup[] {
  const labelOf = (key: DossierSectionKey) => {
    if (key === 'personal') return t('dossier.personal', 'Données personnelles');
    if (key === 'files') return t('dossier.files', 'Fichiers (archive ZIP)');
    const label = labelOfKind(key);
    return t(label.key, label.french);
  };
  // `groupOf` gives "general" exactly to the sections that Word can hold, so `isPdfOnly` is false
  // throughout that group and true in the other section groups.
  const sections = (group: ReturnType<typeof groupOf>) =>
    dossierSectionKeys
      .filter((key) => groupOf(key) === group)
      .map((key) => ({ key, label: labelOf(key), isPdfOnly: !isWordSection(key) }));
  // The prefix keeps equal ids apart: type 7 becomes "fixed:7" in one list and "consultation:7" in
  // the other. The export page rebuilds these keys to find the chosen ids, so the format must stay
  // the same in both places.
  const types = (prefix: string, list: Types) =>
    list.map(({ id, name }) => ({ key: `${prefix}:${id}`, label: name }));
  return [
    { title: t('dossier.general', 'Général'), categories: sections('general') },
    { title: t('dossier.fixedData', 'Données fixes'), categories: types('fixed', fixedTypes) },
    {
      title: t('dossier.consultations', 'Consultations structurées'),
      categories: types('consultation', consultationTypes),
    },
    { title: t('dossier.prescriptions', 'Ordonnances'), categories: sections('prescriptions') },
    { title: t('dossier.certificates', 'Certificats'), categories: sections('certificates') },
    { title: t('dossier.requests', 'Demandes et déclarations'), categories: sections('requests') },
  ].filter(({ categories }) => categories.length);
}

/**
 * The order of the tests matters: a section that Word can hold is general even if its key starts
 * with "cert". A key that matches none of the tests counts as a prescription, so a new section
 * lands there unless a rule is added.
 */
function groupOf(key: DossierSectionKey) {
  if (isWordSection(key)) return 'general';
  if (key.startsWith('cert')) return 'certificates';
  return /^(demandes|declarations|rapport)/.test(key) ? 'requests' : 'prescriptions';
}

interface Props extends CategoryGroup {
  isWord: boolean;
  chosen: readonly string[];
  onToggle(key: string): void;
}

/**
 * The remark beside the title appears only if Word is chosen and the whole group is unavailable in
 * it. A disabled box also shows unticked, since the page leaves such keys out of `chosen`.
 */
export function CategoryCheckboxes({ title, categories, isWord, chosen, onToggle }: Props) {
  const { t } = useTranslation();
  return (
    <Box role="group" aria-label={title}>
      <Text fw={600} mb="xs">
        {title}{' '}
        {isWord && categories.every(({ isPdfOnly }) => isPdfOnly) && (
          <Text span size="sm" c="dimmed">
            {t('dossier.pdfOnly', '— PDF uniquement')}
          </Text>
        )}
      </Text>
      <SimpleGrid cols={2} verticalSpacing="xs">
        {categories.map(({ key, label, isPdfOnly }) => (
          <Checkbox
            key={key}
            label={label}
            disabled={isWord && isPdfOnly}
            checked={chosen.includes(key)}
            onChange={() => onToggle(key)}
          />
        ))}
      </SimpleGrid>
    </Box>
  );
}
