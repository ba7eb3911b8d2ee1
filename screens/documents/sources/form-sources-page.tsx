/*
 * Shows a searchable list of the printed forms with their publishers and editions. The typed query
 * is the only state: each render filters the fixed groups by it, drops the groups left empty, and
 * draws one table per remaining group. A small cell component then decides whether a form gets
 * links, a bare name or a note.
 */
import { Anchor, CloseButton, Stack, Table, Text, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fold } from '#shared/text.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { type FormSource, formSourceGroups } from './form-sources.ts';

/** Says where each printed form comes from. */
export function FormSourcesPage() {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  // The query and the titles go through the same `fold`, so that they compare alike. A blank
  // piece, from an empty field or a trailing space, is part of every title and so excludes
  // nothing.
  const terms = fold(query).split(/\s+/);
  // A title must contain every term, in any order and also inside words: "produits vaccins" finds
  // "Commandes de vaccins et produits d’immunisation passive". The groups are copied, since
  // `formSourceGroups` is shared and must stay whole for the next query. Titles serve as row keys,
  // so they must be unique within a group.
  const groups = formSourceGroups
    .map((group) => ({
      ...group,
      forms: group.forms.filter(({ title }) => terms.every((term) => fold(title).includes(term))),
    }))
    .filter(({ forms }) => forms.length);
  const search = t('formSources.search', 'Chercher un formulaire');
  return (
    <SettingsPage>
      <Stack gap="md" mb="lg">
        <Text c="dimmed">
          {t(
            'formSources.description',
            'L’organisme qui publie chaque formulaire. Un modèle propre n’est pas le formulaire officiel.',
          )}
        </Text>
        <TextInput
          autoFocus
          maw="30rem"
          aria-label={search}
          placeholder={search}
          leftSection={<IconSearch size={16} />}
          rightSection={
            query && (
              <CloseButton
                aria-label={t('formSources.clear', 'Effacer la recherche')}
                onClick={() => setQuery('')}
              />
            )
          }
          value={query}
          onChange={({ currentTarget }) => setQuery(currentTarget.value)}
        />
        {!groups.length && (
          <Text c="dimmed" role="status">
            {t('formSources.noResults', 'Aucun formulaire pour « {{query}} »', { query: query.trim() })}
          </Text>
        )}
      </Stack>
      {groups.map(({ key, title, forms }) => (
        <Section key={key} title={t(title.key, title.french)} wide="full">
          <Table layout="fixed">
            <Table.Thead>
              <Table.Tr>
                <Table.Th w="45%">{t('formSources.form', 'Formulaire')}</Table.Th>
                <Table.Th>{t('formSources.source', 'Source')}</Table.Th>
                <Table.Th w={180}>{t('formSources.edition', 'Édition')}</Table.Th>
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {forms.map((form) => (
                <Table.Tr key={form.title}>
                  <Table.Td>{form.title}</Table.Td>
                  <Table.Td>
                    <FormSourceCell {...form} />
                  </Table.Td>
                  <Table.Td>{form.edition}</Table.Td>
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
        </Section>
      ))}
    </SettingsPage>
  );
}

/**
 * The order of the checks matters: without a publisher the form counts as an own template,
 * whatever else is set, and only a publisher with a `url` gets past both returns to become a link.
 */
function FormSourceCell({ publisher, url, also }: FormSource) {
  const { t } = useTranslation();
  if (!publisher) return <Text c="dimmed">{t('formSources.ownTemplate', 'Modèle propre')}</Text>;
  if (!url) {
    return (
      <>
        {publisher}
        <Text size="xs" c="dimmed">
          {t('formSources.noPublicCopy', 'Pas de copie publique')}
        </Text>
      </>
    );
  }
  // A form with `also` gives two links, its publisher's first. The address is the React key, so
  // the two must differ.
  return [{ publisher, url }, ...(also ? [also] : [])].map((source) => (
    <Anchor key={source.url} href={source.url} target="_blank" display="block">
      {source.publisher}
    </Anchor>
  ));
}
