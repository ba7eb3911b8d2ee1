/*
 * Sends one query to a PostgreSQL server and prints what comes back, as a check of the connection.
 * The fields hold the server, the login and the query; submitting them runs the action, and its
 * answer is turned into text for the read-only area below.
 */
import { PasswordInput, Textarea, TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { gecamedDefaults } from '#shared/external-systems.ts';
import { useAction } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';

/**
 * The query the form starts with. It lists the tables outside PostgreSQL's own two schemas, so a
 * first test needs no knowledge of the database.
 */
const tables =
  "SELECT schemaname, tablename FROM pg_catalog.pg_tables WHERE schemaname NOT IN ('pg_catalog', 'information_schema');";

/** For support: whether this computer reaches a PostgreSQL server, and what it answers to one query. */
export function PostgresTestPage() {
  const { t } = useTranslation();
  // The shared defaults are spread after host, user and password, so a key of the same name in
  // them would win over those three.
  const [server, field] = useFields({
    host: 'localhost',
    user: 'admin',
    password: '',
    ...gecamedDefaults,
    query: tables,
  });
  const test = useAction('test-postgres-connection');
  // Empty before the first answer. A failure that comes back as an answer is printed as "Error:
  // …"; otherwise there is one line of JSON per row, so a query without rows leaves the area
  // empty.
  const response = (() => {
    if (!test.data) return '';
    if ('error' in test.data) return `Error: ${test.data.error}`;
    return test.data.rows.map((row) => JSON.stringify(row)).join('\n');
  })();
  // The port is typed as text and sent as a number; "abc" or an empty text becomes 0 instead of
  // NaN.
  return (
    <SettingsPage>
      <Form
        guard={false}
        submit={t('postgresTest.test', 'Tester la connexion')}
        onSubmit={() => test.mutateAsync({ ...server, port: Number(server.port) || 0 })}
      >
        <TextInput required label={t('postgresTest.host', 'Serveur')} {...field('host')} />
        <TextInput required label={t('postgresTest.user', 'Utilisateur')} {...field('user')} />
        <PasswordInput
          required
          autoComplete="off"
          label={t('postgresTest.password', 'Mot de passe')}
          {...field('password')}
        />
        <TextInput required label={t('postgresTest.database', 'Base de données')} {...field('database')} />
        <TextInput required label={t('postgresTest.port', 'Port')} inputMode="numeric" {...field('port')} />
        <Textarea
          required
          autosize
          minRows={5}
          spellCheck={false}
          label={t('postgresTest.query', 'Requête')}
          {...field('query')}
        />
      </Form>
      <Textarea
        readOnly
        autosize
        minRows={5}
        maxRows={30}
        spellCheck={false}
        label={t('postgresTest.response', 'Réponse')}
        value={response}
      />
    </SettingsPage>
  );
}
