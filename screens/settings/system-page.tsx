import { Button, Group, PasswordInput, Select, Stack, TextInput, Text as Words } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type ExternalSystem,
  type ExternalSystemField,
  type ExternalSystemSettings,
  externalSystems,
} from '#shared/external-systems.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { useHasPage, useInstallation } from '../shell/context.ts';
import { OtherWorkstations } from '../start/other-workstations.tsx';
import { Form } from '../ui/form.tsx';
import { PageFrame } from '../ui/page-frame.tsx';
import { Section } from '../ui/section.tsx';
import { Answered } from '../ui/states.tsx';

export function SystemPage() {
  const { t } = useTranslation();
  const { isMulti, isClient } = useInstallation();
  const hasImports = useHasPage('/misc/import');
  const stored = useAnswer('get-external-system', {}, { enabled: hasImports });
  const convert = useAction('convert-to-several-doctors', {
    done: t('systemPage.switchedToMultiMode', 'Le cabinet peut accueillir d’autres médecins.'),
  });
  return (
    <PageFrame width="form">
      <Stack gap="xl">
        {hasImports && (
          <Section title={t('systemPage.otherProgram', 'Autre logiciel du cabinet')}>
            <Answered by={stored}>{(system) => <OtherProgram stored={system} />}</Answered>
          </Section>
        )}
        {!isClient && (
          <Section title={t('otherWorkstations.title', 'Connecter un autre poste')}>
            <OtherWorkstations />
          </Section>
        )}
        {!isMulti && !isClient && (
          <Section title={t('systemPage.severalDoctors', 'Plusieurs médecins')}>
            <Words>
              {t(
                'systemPage.severalDoctorsHint',
                'Cette installation garde les données d’un seul médecin. Elle peut en accueillir d’autres, chacun avec ses propres données.',
              )}
            </Words>
            <Group>
              <Button variant="default" loading={convert.isPending} onClick={() => convert.mutate({})}>
                {t('systemPage.switchToMultiMode', 'Permettre plusieurs médecins')}
              </Button>
            </Group>
          </Section>
        )}
      </Stack>
    </PageFrame>
  );
}

const labels: Record<ExternalSystemField, Text> = {
  host: text('systemPage.host', 'Serveur'),
  port: text('systemPage.port', 'Port'),
  database: text('systemPage.database', 'Base de données'),
  user: text('systemPage.user', 'Utilisateur'),
  password: text('systemPage.password', 'Mot de passe'),
  folder: text('systemPage.folder', 'Dossier des données'),
};

/** From where the imports take over what another program knows. */
function OtherProgram({ stored }: { stored: AnswerOf<'get-external-system'> }) {
  const { t } = useTranslation();
  const [name, setName] = useState<ExternalSystem | null>(stored.name);
  const [settings, setSettings] = useState<ExternalSystemSettings>(stored.settings);
  const save = useAction('save-external-system', {
    done: t('systemPage.configSaved', 'Réglages enregistrés.'),
  });
  const submit = () => {
    save.mutate({ name, settings: settings as Record<string, string> });
  };
  const fieldProps = (field: ExternalSystemField) => ({
    label: t(labels[field].key, labels[field].french),
    value: settings[field] ?? '',
    onChange: (event: { currentTarget: { value: string } }) =>
      setSettings({ ...settings, [field]: event.currentTarget.value }),
  });
  return (
    <Form submit={t('ui.save', 'Enregistrer')} onSubmit={submit} isBusy={save.isPending}>
      <Select
        label={t('systemPage.program', 'Logiciel')}
        data={Object.entries(externalSystems).map(([value, { name: label }]) => ({ value, label }))}
        placeholder={t('systemPage.none', 'Aucun')}
        clearable
        value={name}
        onChange={(value) => {
          setName(value as ExternalSystem | null);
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
            <TextInput key={field} {...fieldProps(field)} />
          ),
        )}
    </Form>
  );
}
