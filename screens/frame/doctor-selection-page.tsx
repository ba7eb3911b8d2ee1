/*
 * Lists the practice's doctors and opens the account that is clicked, or the one named by "doctor"
 * in the address. Both ways go through the same action, so a refusal for want of a password leads
 * to the prompt in either case. Once the installation names an open doctor, App shows the pages in
 * place of this one.
 */
import { Anchor, Stack, Text, Title } from '@mantine/core';
import { IconChevronRight } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useSearchParams } from 'react-router';
import { Refusal } from '../ui/bridge.ts';
import { useAction } from '../ui/data.ts';
import { tellFailed } from '../ui/notice.ts';
import { useInstallation, usePages } from './context.ts';
import classes from './doctor-selection-page.module.css';
import { PasswordPrompt } from './password-prompt.tsx';

/** Whose account this window shall open. */
export function DoctorSelectionPage() {
  const { t } = useTranslation();
  const { doctors } = useInstallation();
  // The doctor whose password is being asked for; null keeps the prompt closed.
  const [asked, ask] = useState<(typeof doctors)[0] | null>(null);
  // The second argument holds what was sent, which tells whose account was refused. Only the code
  // 'missing_user_password' opens the prompt, and other errors are told to the user. A code from
  // the address that isn't in the list finds no doctor, so no prompt opens for it.
  const open = useAction('open-doctor', {
    onError: (error, { doctor }) => {
      const needsPassword = error instanceof Refusal && error.code === 'missing_user_password';
      if (needsPassword) ask(doctors.find(({ codePrestataire }) => codePrestataire === doctor) ?? null);
      else tellFailed(error);
    },
  });
  const [search, setSearch] = useSearchParams();
  const wanted = search.get('doctor');
  // The parameter is removed before opening, replacing the history entry, so that neither going
  // back nor a reload opens the account again. The effect then runs once more with null and stops
  // at the first line.
  useEffect(() => {
    if (!wanted) return;
    setSearch({}, { replace: true });
    open.mutate({ doctor: wanted });
  }, [wanted, setSearch, open.mutate]);
  // An offer marked onlyWithoutDoctor disappears as soon as the practice has one doctor.
  const offers = usePages().filter(
    ({ atStart }) => atStart?.offer && !(atStart.onlyWithoutDoctor && doctors.length),
  );

  return (
    <Stack gap="lg">
      <Title order={1}>
        {doctors.length
          ? t('multiDb.title', 'Quel compte ouvrir ?')
          : t('multiDb.none', 'Pour qui travaille le cabinet ?')}
      </Title>
      <ul className={classes.doctors}>
        {doctors.map(({ codePrestataire, name }, index) => (
          <li key={codePrestataire}>
            <button
              type="button"
              // biome-ignore lint/a11y/noAutofocus: Enter opens the first account at once
              autoFocus={index === 0}
              aria-busy={open.isPending && open.variables.doctor === codePrestataire}
              onClick={() => open.mutate({ doctor: codePrestataire })}
            >
              <span>
                {name}
                <small>{codePrestataire}</small>
              </span>
              <IconChevronRight size={18} />
            </button>
          </li>
        ))}
      </ul>
      {offers.map(({ path, title, atStart }) => (
        <div key={path}>
          <Anchor component={Link} to={path} fw={500}>
            {t(title.key, title.french)}
          </Anchor>
          <Text c="dimmed">{t(atStart!.offer!.key, atStart!.offer!.french)}</Text>
        </div>
      ))}
      {asked && <PasswordPrompt doctor={asked} onClose={() => ask(null)} />}
    </Stack>
  );
}
