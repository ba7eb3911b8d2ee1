/*
 * Explains how to prepare an eSanté account and lets the doctor store its name, password and two
 * switches for automatic sign-in. The stored state is fetched first, and the form is drawn only
 * from an answer. The text fields then live in local state until they are saved, whereas the
 * switches show the stored values and save as soon as they are clicked. Both ways go through one
 * function that sends the complete settings.
 */
import { List, PasswordInput, Switch, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { OnEsantePortal } from '../doctors/on-esante-portal.tsx';
import { Form } from '../ui/forms/form.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { PasswordPicture, SignInPicture } from './portal-pictures.tsx';

/** Lets the program sign in to eSanté with the doctor's own name and password. */
export function EsanteAutoLoginPage() {
  const { t } = useTranslation();
  // `Answered` below receives this whole query state and passes the answer on to `SignIn`, which
  // therefore needs no case for missing data.
  const state = useAnswer('get-esante-auth-state', {});
  return (
    <SettingsPage>
      <Section title={t('esanteAutoLogin.pageTitle', 'Connexion automatique')}>
        <Text>
          {t(
            'esanteAutoLogin.intro',
            'Vuzo peut se connecter à eSanté à votre place, avec le matricule et le mot de passe de votre compte eSanté.',
          )}
        </Text>
      </Section>
      <Section title={t('esanteAutoLogin.instructionsTitle', 'Marche à suivre')}>
        <List type="ordered" spacing="md">
          <List.Item>
            <OnEsantePortal>
              {t(
                'esanteAutoLogin.step1',
                'Ouvrez le portail eSanté et connectez-vous, ou créez votre compte.',
              )}
            </OnEsantePortal>
          </List.Item>
          <List.Item>
            {t(
              'esanteAutoLogin.step2',
              'Dans votre compte, définissez un mot de passe si vous n’en avez pas encore.',
            )}
            <PasswordPicture />
          </List.Item>
          <List.Item>
            {t(
              'esanteAutoLogin.step3',
              'Vérifiez que le portail accepte votre matricule et ce mot de passe.',
            )}
            <SignInPicture />
          </List.Item>
          <List.Item>{t('esanteAutoLogin.step4', 'Saisissez-les ci-dessous, puis enregistrez.')}</List.Item>
        </List>
      </Section>
      <Section title={t('esanteAutoLogin.credentials', 'Identifiants')}>
        <Text c="dimmed">
          {t(
            'esanteAutoLogin.credentialsHint',
            'Le mot de passe est gardé chiffré, avec les données du médecin.',
          )}
        </Text>
        <Answered by={state}>{(stored) => <SignIn stored={stored} />}</Answered>
      </Section>
    </SettingsPage>
  );
}

/**
 * Holds the editable part, mounted with an answer at hand so that the stored name can be the
 * initial value of its field.
 */
function SignIn({ stored }: { stored: AnswerOf<'get-esante-auth-state'> }) {
  const { t } = useTranslation();
  // `useState` reads its initial value at the first render only, so a later answer does not
  // replace what the doctor is typing.
  const [username, setUsername] = useState(stored.username);
  // Starts empty even if a password is stored: the form uses only `hasPassword`, which makes the
  // field optional and shows dots as a placeholder.
  const [password, setPassword] = useState('');
  const save = useAction('save-esante-auth-state', {
    done: t('systemPage.configSaved', 'Réglages enregistrés.'),
  });
  // The switches have no local copy, so a click moves them only once `stored` itself has changed.
  const { auto, autoPortal } = stored;
  // Each save sends all four values. `change` is spread after the stored switches and so wins:
  // with `auto` false and `autoPortal` true, clicking the first switch sends true for both. The
  // typed name and password go along with a switch too. The name is trimmed, but the password is
  // sent exactly as typed, since spaces may belong to it.
  const keep = (change: { auto?: boolean; autoPortal?: boolean }) =>
    save.mutate({ auto, autoPortal, ...change, username: username.trim(), password });
  return (
    <Form
      isPage
      guard={false}
      submit={t('ui.save', 'Enregistrer')}
      isBusy={save.isPending}
      onSubmit={() => keep({})}
    >
      <TextInput
        required
        label={t('esanteAutoLogin.matricule', 'Matricule')}
        autoComplete="off"
        value={username}
        onChange={(event) => setUsername(event.currentTarget.value)}
      />
      <PasswordInput
        required={!stored.hasPassword}
        label={t('esanteAutoLogin.password', 'Mot de passe eSanté')}
        autoComplete="off"
        placeholder={stored.hasPassword ? '••••••••' : undefined}
        value={password}
        onChange={(event) => setPassword(event.currentTarget.value)}
      />
      <Switch
        label={t('esanteAutoLogin.autoLoginSaas', 'Pour les services de Vuzo')}
        checked={auto}
        onChange={(event) => keep({ auto: event.currentTarget.checked })}
      />
      <Switch
        label={t('esanteAutoLogin.autoLoginPortal', 'Sur les pages du portail ouvertes dans Vuzo')}
        checked={autoPortal}
        onChange={(event) => keep({ autoPortal: event.currentTarget.checked })}
      />
    </Form>
  );
}
