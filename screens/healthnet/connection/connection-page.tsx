/*
 * Lets a practice enter its account on the file server, test the connection and see the exchanged
 * files. Each field saves itself through one function in Connection, which keeps the promise of
 * the latest save. The test waits for that promise, then calls the server and, if it shows a key,
 * asks before trusting it. Until a connection has worked once, the page explains how to get
 * access; after that it lists the files instead.
 */
import { Anchor, Button, Code, PasswordInput, Stack, Text } from '@mantine/core';
import { IconCircleCheck, IconCircleX, IconExternalLink } from '@tabler/icons-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, type InputOf, useAction, useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { exchangeProblemText } from './exchange-problems.ts';
import { ExchangedFiles } from './exchanged-files.tsx';

type Overview = AnswerOf<'get-healthnet-overview'>;
type Connection = Overview['connection'];
type Typed = InputOf<'save-healthnet-connection'>;

/** The account on the CNS's file server, and what has been exchanged with it. */
export function HealthNetSettingsPage() {
  return (
    <SettingsPage>
      <Answered by={useAnswer('get-healthnet-overview', {})}>
        {(overview) => <Connection overview={overview} />}
      </Answered>
    </SettingsPage>
  );
}

/**
 * Holds the save that the fields and the test share.
 */
function Connection({ overview }: { overview: Overview }) {
  const { t } = useTranslation();
  const { connection } = overview;
  const save = useAction('save-healthnet-connection');
  // A click on the test leaves a field first, so the test waits for what that saves.
  const saving = useRef<Promise<unknown>>(undefined);
  const change = (changes: Partial<Typed>) => {
    const { server, username, associationCode } = connection;
    // The three plain fields go along with every save, and the changes are laid over them. The
    // password is sent only when it is the change, so saving the server name doesn't touch it.
    saving.current = save.mutateAsync({ server, username, associationCode, ...changes });
    // The fields get true or false and need no catch. The kept promise itself still rejects, and
    // that is how the test learns of a failed save.
    return saving.current.then(
      () => true,
      () => false,
    );
  };
  // The time of the last success decides between the explanation and the list of files.
  const isFirst = !connection.lastOkAt;
  return (
    <>
      {isFirst && <Access />}
      <Section title={t('healthNet.connection.serverAccess', 'Accès au serveur')}>
        <AccountFields connection={connection} onChange={change} />
      </Section>
      <Section title={t('healthNet.connection.test', 'Connexion')}>
        <ConnectionTest connection={connection} saved={async () => saving.current} />
      </Section>
      {!isFirst && (
        <Section title={t('healthNet.connection.files', 'Fichiers échangés')} wide="full">
          <ExchangedFiles
            files={overview.files.map((file) => ({
              ...file,
              patientId: overview.ordonnances.find(({ id }) => id === file.ordonnanceId)?.patientId,
            }))}
          />
        </Section>
      )}
    </>
  );
}

/** How a practice gets its access, until it has worked once. */
function Access() {
  const { t } = useTranslation();
  const { data } = useAnswer('get-healthnet-config', {});
  // The addresses come with the configuration; until it is loaded the section is left out.
  if (!data) return null;
  const { servicesForm, vpn, accessForm, accessContact } = data.addresses;
  return (
    <Section title={t('healthNet.connection.network', 'Demander l’accès')}>
      <Stack gap="xs" align="start">
        <Link to={servicesForm}>
          {t('healthNet.connection.servicesForm', 'Demande d’accès au réseau de la CNS')}
        </Link>
        <Link to={vpn}>{t('healthNet.connection.openVpn', 'Ouvrir l’accès VPN')}</Link>
        <Link to={accessForm}>
          {t('healthNet.connection.accessForm', 'Demande d’accès au serveur HealthNet')}
        </Link>
        {accessContact && (
          <Text c="dimmed">
            {t('healthNet.connection.sendTo', 'À envoyer à {{email}}', { email: accessContact })}
          </Text>
        )}
      </Stack>
    </Section>
  );
}

const Link = ({ to, children }: { to: string; children: string }) => (
  <Anchor href={to} target="_blank" rel="noreferrer">
    {children} <IconExternalLink size={14} />
  </Anchor>
);

function AccountFields({
  connection,
  onChange,
}: {
  connection: Connection;
  /**
   * Answers whether the save succeeded; it doesn't reject.
   */
  onChange(changes: Partial<Typed>): Promise<boolean>;
}) {
  const { t } = useTranslation();
  const { server, username, associationCode, hasPassword } = connection;
  // The field starts empty even when a password is stored. Dots in the placeholder are the only
  // sign of it.
  const [password, setPassword] = useState('');
  const savePassword = async () => {
    // Leaving an empty field saves nothing, so the stored password stays. After a failed save the
    // typed one is kept for another try; after a success it is emptied, so leaving the field after
    // Enter doesn't save again.
    if (password && (await onChange({ password }))) setPassword('');
  };
  // The association code may have digits and hyphens, at most 9 characters: "12-34" passes, "12A"
  // gets the message.
  return (
    <>
      <AutosaveInput
        id="healthnet-connection-server"
        label={t('healthNet.connection.server', 'Serveur')}
        placeholder="sftp://"
        value={server}
        onSave={(server) => onChange({ server })}
      />
      <AutosaveInput
        id="healthnet-connection-username"
        label={t('healthNet.connection.username', 'Nom d’utilisateur')}
        value={username}
        onSave={(username) => onChange({ username })}
      />
      <PasswordInput
        id="healthnet-connection-password"
        label={t('healthNet.connection.password', 'Mot de passe')}
        autoComplete="new-password"
        placeholder={hasPassword ? '••••••••' : undefined}
        value={password}
        onChange={({ currentTarget }) => setPassword(currentTarget.value)}
        onBlur={savePassword}
        onKeyDown={({ key }) => key === 'Enter' && savePassword()}
      />
      <AutosaveInput
        id="healthnet-connection-association"
        label={t(
          'healthNet.connection.association',
          'Code d’association (si vous facturez sous un code commun)',
        )}
        maxLength={9}
        value={associationCode}
        errorOf={(code) =>
          /[^\d-]/.test(code) && t('healthNet.connection.associationDigits', 'Ce code n’a que des chiffres.')
        }
        onSave={(associationCode) => onChange({ associationCode })}
      />
    </>
  );
}

/**
 * Runs the test and shows its outcome, or the last known problem when there was no test yet.
 */
function ConnectionTest({ connection, saved }: { connection: Connection; saved(): Promise<unknown> }) {
  const { t } = useTranslation();
  const test = useAction('test-healthnet-connection');
  // Covers the wait for the save, both calls and the question about the key; the action's own
  // isPending would end between them.
  const [isWaiting, setWaiting] = useState(false);
  const run = async () => {
    // Takes away the answer of the test before, so that its checks don't stand beside a running
    // one.
    test.reset();
    setWaiting(true);
    try {
      // With no save so far this goes on at once. If the last save failed it throws, and the
      // server isn't called.
      await saved();
      const { key, error } = await test.mutateAsync({});
      // An answer with a key needs a person's consent. On yes the test runs again with that key as
      // trusted; on no the first answer stays on the screen.
      if (key && (await confirmKey(key, error === 'keyChanged'))) await test.mutateAsync({ trustedKey: key });
    } catch {
      // The save or the test has told its failure.
    } finally {
      setWaiting(false);
    }
  };
  // The same question under two titles: one for a key seen for the first time, one for a key that
  // has changed.
  const confirmKey = (key: string, isChanged: boolean) =>
    confirm({
      title: isChanged
        ? t('healthNet.connection.newKeyTitle', 'Le serveur montre une nouvelle clé. L’accepter ?')
        : t('healthNet.connection.keyTitle', 'Est-ce bien le serveur de la CNS ?'),
      message: (
        <Stack gap="sm">
          <Text>
            {t(
              'healthNet.connection.keyText',
              'Comparez l’empreinte de sa clé avec celle que la CNS vous a donnée. En cas de doute, appelez-la d’abord.',
            )}
          </Text>
          <Code block style={{ overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' }}>
            {key}
          </Code>
        </Stack>
      ),
      yes: t('healthNet.connection.keyAccept', 'Accepter cette clé'),
    });
  // A fresh answer wins even when it has no error: after a good test the stored problem of an
  // earlier one is no longer shown.
  const problem = test.data ? test.data.error : connection.lastError;
  // The account is judged only once the server has answered. With notConfigured neither line
  // appears, just the text of the problem.
  return (
    <>
      <Button
        id="healthnet-connection-test"
        variant="default"
        loading={isWaiting}
        onClick={run}
        style={{ alignSelf: 'start' }}
      >
        {t('healthNet.connection.testButton', 'Tester la connexion')}
      </Button>
      <div role="status">
        {test.data && test.data.error !== 'notConfigured' && (
          <>
            <Check isGood={test.data.server}>
              {t('healthNet.connection.cnsServer', 'Le serveur de la CNS répond')}
            </Check>
            {test.data.server && (
              <Check isGood={test.data.credentials}>
                {t('healthNet.connection.credentials', 'Le compte est accepté')}
              </Check>
            )}
          </>
        )}
        {problem && <Text c="var(--mantine-color-error)">{exchangeProblemText(problem)}</Text>}
      </div>
    </>
  );
}

/**
 * The icon is hidden from screen readers, so the result is also written out as a word.
 */
function Check({ isGood, children }: { isGood: boolean; children: string }) {
  const { t } = useTranslation();
  const [Icon, color, answer] = isGood
    ? [IconCircleCheck, 'green', t('healthNet.connection.yes', 'oui')]
    : [IconCircleX, 'red', t('healthNet.connection.no', 'non')];
  return (
    <Text display="flex" style={{ alignItems: 'center', gap: 'var(--mantine-spacing-xs)' }}>
      <Icon size={18} color={`var(--mantine-color-${color}-light-color)`} aria-hidden />
      {children}
      {colon()} {answer}
    </Text>
  );
}
