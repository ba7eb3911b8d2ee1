/*
 * Builds the system settings page from sections that appear only where they apply: the connection
 * to another practice program, access for other workstations, the CNS logs and the switch to
 * several doctors. SystemPage decides which ones to show and fetches the stored connection.
 * OtherProgram then edits a copy of it, drawing the fields and checkboxes that externalSystems
 * lists for the chosen program, and sends everything together on submit.
 */
import { Button, Checkbox, Group, Text as Paragraph, PasswordInput, Select, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type ExternalSystem,
  type ExternalSystemChoice,
  type ExternalSystemField,
  type ExternalSystemSettings,
  externalSystems,
  gecamedDefaults,
} from '#shared/external-systems.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { useHasPage, useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { OtherWorkstations } from '../start/other-workstations.tsx';
import { Form } from '../ui/forms/form.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { useIsSingleDoctor } from './alerts.ts';
import { SeveralDoctorsSection } from './several-doctors-section.tsx';

export function SystemPage() {
  const { t } = useTranslation();
  // Decides on two sections, the workstations and the CNS logs.
  const isHere = holdsData(useInstallation());
  const hasImports = useHasPage('/misc/import');
  // Hooks can't be called conditionally, so the query is switched off instead when the import page
  // doesn't exist. The section that reads it is left out by the same condition.
  const stored = useAnswer('get-external-system', {}, { enabled: hasImports });
  const isSingleDoctor = useIsSingleDoctor();
  return (
    <SettingsPage>
      {hasImports && (
        <Section title={t('systemPage.otherProgram', 'Autre logiciel du cabinet')}>
          <Answered by={stored}>{(system) => <OtherProgram stored={system} />}</Answered>
        </Section>
      )}
      {isHere && (
        <Section title={t('otherWorkstations.title', 'Connecter un autre poste')}>
          <OtherWorkstations />
        </Section>
      )}
      {isHere && (
        <Section title={t('systemPage.cnsLogs', 'Journal de la CNS')}>
          <CnsLogs />
        </Section>
      )}
      {isSingleDoctor && <SeveralDoctorsSection />}
    </SettingsPage>
  );
}

function CnsLogs() {
  const { t } = useTranslation();
  // Takes no input and gives the page nothing to show; the button only reflects that the request
  // is running.
  const open = useAction('open-cns-log-folder');
  return (
    <>
      <Paragraph>
        {t(
          'systemPage.cnsLogsHint',
          'Les messages échangés avec la CNS depuis un mois. L’assistance peut vous les demander ; ils nomment des patients.',
        )}
      </Paragraph>
      <Group>
        <Button variant="default" loading={open.isPending} onClick={() => open.mutate({})}>
          {t('systemPage.openCnsLogs', 'Ouvrir le dossier')}
        </Button>
      </Group>
    </>
  );
}

/**
 * Keyed by the field type, so a new ExternalSystemField without a label fails to compile. The
 * entries are translated only when a field is drawn, so they follow the current language.
 */
const labels: Record<ExternalSystemField, Text> = {
  host: text('systemPage.host', 'Serveur'),
  port: text('systemPage.port', 'Port'),
  database: text('systemPage.database', 'Base de données'),
  user: text('systemPage.user', 'Utilisateur'),
  password: text('systemPage.password', 'Mot de passe'),
  folder: text('systemPage.folder', 'Dossier des données'),
};

/**
 * Labels of the checkboxes. Their answers live in the same settings object as the text fields, as
 * 'yes' or 'no'; a box that was never touched has no entry and shows unchecked.
 */
const choices: Record<ExternalSystemChoice, Text> = {
  anyCertificate: text(
    'systemPage.anyCertificate',
    'Accepter un certificat que personne n’a vérifié (serveur du cabinet)',
  ),
  unencrypted: text(
    'systemPage.unencrypted',
    'Se connecter aussi sans chiffrement : le mot de passe est alors lisible sur le réseau',
  ),
};

/** The other practice software from which imports read. */
function OtherProgram({ stored }: { stored: AnswerOf<'get-external-system'> }) {
  const { t } = useTranslation();
  // Null stands for no program: the form then draws neither fields nor checkboxes, and submitting
  // stores that choice.
  const [name, setName] = useState<ExternalSystem | null>(stored.name);
  // Starts from the stored settings at mount. A later answer doesn't overwrite what is being
  // typed.
  const [settings, setSettings] = useState<ExternalSystemSettings>(stored.settings);
  const save = useAction('save-external-system', {
    done: t('systemPage.configSaved', 'Réglages enregistrés.'),
  });
  const submit = async () => {
    // Rejects when saving fails, which skips the next step, so the typed password stays in the
    // form for another try.
    await save.mutateAsync({ name, settings: settings as Record<string, string> });
    // Once it is stored, nobody sees it again.
    setSettings(({ password: _, ...others }) => others);
  };
  // Shown only as placeholders and never copied into settings. A port left blank is therefore not
  // sent with the default that the field displays.
  const defaults: ExternalSystemSettings = name === 'gecamed' ? gecamedDefaults : {};
  // Shared by the text and password inputs. The empty string for a missing entry keeps the input
  // controlled from its first render.
  const fieldProps = (field: ExternalSystemField) => ({
    label: t(labels[field].key, labels[field].french),
    value: settings[field] ?? '',
    onChange: (event: { currentTarget: { value: string } }) =>
      setSettings({ ...settings, [field]: event.currentTarget.value }),
  });
  return (
    <Form submit={t('ui.save', 'Enregistrer')} onSubmit={submit}>
      <Select
        label={t('systemPage.program', 'Logiciel')}
        data={Object.entries(externalSystems).map(([value, { name: label }]) => ({ value, label }))}
        placeholder={t('systemPage.none', 'Aucun')}
        clearable
        value={name}
        onChange={(value) => {
          setName(value as ExternalSystem | null);
          // Settings of one program must not end up under another. With gecamed stored, choosing a
          // different program empties the fields, and going back to gecamed brings the stored
          // values, not the unsaved edits.
          setSettings(value === stored.name ? stored.settings : {});
        }}
      />
      {name &&
        externalSystems[name].fields.map((field) =>
          field === 'password' ? (
            <PasswordInput
              key={field}
              {...fieldProps(field)}
              autoComplete="off"
              placeholder={name === stored.name && stored.hasPassword ? '••••••••' : undefined}
            />
          ) : (
            <TextInput key={field} {...fieldProps(field)} placeholder={defaults[field]} />
          ),
        )}
      {name &&
        externalSystems[name].choices.map((choice) => (
          <Checkbox
            key={choice}
            label={t(choices[choice].key, choices[choice].french)}
            checked={settings[choice] === 'yes'}
            onChange={({ currentTarget }) =>
              setSettings({ ...settings, [choice]: currentTarget.checked ? 'yes' : 'no' })
            }
          />
        ))}
    </Form>
  );
}
