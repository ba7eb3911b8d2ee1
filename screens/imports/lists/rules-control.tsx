/*
 * Offers the rules by which a loaded list is applied, in two forms: one for patients already
 * known, one for how much to take from Doctena. Neither holds state: each change hands a complete
 * set of rules to the caller, which passes the new ones back in. Choosing a mode also resets
 * whether unknown patients are created, so the two settings are sent together.
 */
import { Checkbox, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type ListRules, listFieldGroups } from '#shared/imports/lists/person.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { useFieldName } from '../names.ts';

/**
 * Partial, because the type has other values, such as 'emails' and 'complete', that this control
 * doesn't offer. The order here is the order of the segments.
 */
const names: Partial<Record<ListRules['known'], Words>> = {
  replace: text('patientsImportPreview.importReplace', 'Remplacer leurs données'),
  skip: text('patientsImportPreview.importSkip', 'Ne pas y toucher'),
  update: text('patientsImportPreview.importUpdate', 'Mettre à jour'),
};

/** What becomes of the patients who are here already. */
export function RulesControl({ rules, onChange }: { rules: ListRules; onChange(rules: ListRules): void }) {
  const { t } = useTranslation();
  const nameOf = useFieldName();
  const { known, groups } = rules;
  // Choosing 'update' turns creation off, the other two turn it on. The groups are passed along
  // untouched, so ticks are still there on return to 'update'. A tick rebuilds them by filtering
  // listFieldGroups, which keeps their order fixed and free of duplicates: ticking one while
  // 'address' is ticked gives both, in the order of that list.
  return (
    <Group mb="md" gap="lg">
      <Group gap="sm">
        <Text>{t('personLists.known', 'Patients déjà connus :')}</Text>
        <SegmentedControl
          aria-label={t('personLists.known', 'Patients déjà connus :')}
          value={known}
          onChange={(value) =>
            onChange({ known: value as ListRules['known'], groups, creates: value !== 'update' })
          }
          data={Object.entries(names).map(([value, { key, french }]) => ({ value, label: t(key, french) }))}
        />
      </Group>
      {known === 'update' &&
        listFieldGroups.map((group) => (
          <Checkbox
            key={group}
            label={group === 'address' ? t('patients.address', 'Adresse') : nameOf(group)}
            checked={groups.includes(group)}
            onChange={({ currentTarget: { checked } }) =>
              onChange({
                ...rules,
                groups: listFieldGroups.filter((each) => (each === group ? checked : groups.includes(each))),
              })
            }
          />
        ))}
    </Group>
  );
}

/** What is taken from Doctena, where people only book. */
export function ScopeControl({ rules, onChange }: { rules: ListRules; onChange(rules: ListRules): void }) {
  const { t } = useTranslation();
  // With addresses only, nobody is created, so the checkbox is hidden and the rule set to false.
  // Going back to 'complete' sets it to true, even if it had been unticked before.
  const isEmailOnly = rules.known === 'emails';
  return (
    <Group mb="md" gap="lg">
      <SegmentedControl
        aria-label={t('patientsDoctenaImport.scope', 'Données à reprendre')}
        value={rules.known}
        onChange={(value) =>
          onChange({ ...rules, known: value as ListRules['known'], creates: value !== 'emails' })
        }
        data={[
          { value: 'complete', label: t('patientsDoctenaImport.scopeAll', 'Compléter les fiches') },
          { value: 'emails', label: t('patientsDoctenaImport.scopeEmail', 'Seulement les adresses e-mail') },
        ]}
      />
      {!isEmailOnly && (
        <Checkbox
          label={t('patientsDoctenaImport.creates', 'Créer aussi les patients inconnus')}
          checked={rules.creates}
          onChange={(event) => onChange({ ...rules, creates: event.currentTarget.checked })}
        />
      )}
    </Group>
  );
}
