/*
 * Shows the doctors that a network search finds, and offers two dialogs for the servers it misses.
 * Without any doctor on this workstation the search starts on the first render; with one or more,
 * only the button starts it. The results are compared with the workstation's own doctors and with
 * the state of their servers before they are listed. A click on a doctor already known goes
 * straight to onConnected, while a new one passes through the server password prompt first.
 */
import { Anchor, Button, Group, Loader, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAnswer, useAnswers } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { Failed } from '../ui/pages/states.tsx';
import { ChoiceCards } from './choice-card.tsx';
import { DoctorCard } from './doctor-card.tsx';
import { ManualDoctorModal } from './manual-doctor-modal.tsx';
import { PasteFromServerModal } from './paste-from-server-modal.tsx';
import { ServerPasswordPrompt } from './server-password-prompt.tsx';

type Served = AnswerOf<'find-served-doctors'>[0];

/** On a client workstation: the doctors whom the practice servers of the network serve, and other ways to them. */
export function ClientDoctors({ onConnected }: { onConnected(doctor: string): void }) {
  const { t } = useTranslation();
  const { doctors } = useInstallation();
  const [chosen, choose] = useState<Served | null>(null);
  // A single state for both dialogs, so the two can't be open together. While one is open, the
  // first card found doesn't claim the focus, which would otherwise leave the dialog as the
  // results arrive.
  const [dialog, setDialog] = useState<'paste' | 'manual' | null>(null);
  const isNew = doctors.length === 0;
  // As soon as the workstation has a doctor the query is disabled, and refetch from the button is
  // what runs it. The infinite staleTime keeps an answer from being fetched again by itself. With
  // cancelRefetch false, a click during a running search joins it instead of starting over.
  const found = useAnswer('find-served-doctors', { host: '' }, { enabled: isNew, staleTime: Infinity });
  const codes = doctors.map(({ codePrestataire }) => codePrestataire);
  // One check for each known doctor, in the order of codes: the filter below finds a doctor's
  // server by his index in codes, so both lists must keep the same order.
  const servers = useAnswers(
    'check-doctor-server',
    codes.map((doctor) => ({ input: {}, doctor })),
  );
  // Undefined until a search has answered, which the markup tells apart from an empty result. Say
  // doctor 1 is known at address A and is found at B: he is listed if the check says that A is
  // offline, but not while A is online or its check has no data yet. Found at A itself, he is left
  // out in either case.
  const others = found.data?.filter(({ codePrestataire, address }) => {
    if (!codes.includes(codePrestataire)) return true;
    const server = servers[codes.indexOf(codePrestataire)]?.data;
    // Those whose server has changed are listed too. One that is silent by now may have been found where it was.
    return server?.isOnline === false && server.address !== address;
  });
  // A known doctor needs no prompt here, as the page that gets his code handles a refusal by his
  // server itself.
  const open = (served: Served) =>
    codes.includes(served.codePrestataire) ? onConnected(served.codePrestataire) : choose(served);

  return (
    <>
      {/* On a new workstation the search begins by itself: its answer has its place already. */}
      <Stack
        mih={isNew ? '5.5rem' : undefined}
        display={found.isFetched || found.isFetching ? undefined : 'none'}
      >
        {found.isFetching && (
          <Group gap="sm" role="status">
            <Loader size="xs" />
            <Text c="dimmed">{t('clientDoctors.searching', 'Recherche du serveur sur le réseau…')}</Text>
          </Group>
        )}
        {!found.isFetching && others && others.length > 0 && (
          <ChoiceCards label={t('clientDoctors.found', 'Trouvés sur le réseau')}>
            {others.map((served, index) => (
              <DoctorCard
                key={served.address}
                doctor={served}
                hint={served.address}
                autoFocus={index === 0 && !dialog}
                onClick={() => open(served)}
              />
            ))}
          </ChoiceCards>
        )}
        {!found.isFetching && others?.length === 0 && (
          <Text c="dimmed">
            {doctors.length
              ? t('clientDoctors.noOther', 'Aucun autre médecin trouvé sur le réseau.')
              : t(
                  'clientDoctors.none',
                  'Aucun médecin trouvé sur le réseau. Sur l’ordinateur qui garde les données, ouvrez Vuzo et autorisez les autres postes sous « Connecter un autre poste ».',
                )}
          </Text>
        )}
        {!found.isFetching && found.error && <Failed error={found.error} />}
      </Stack>
      <Group gap="lg">
        <Button variant="default" autoFocus={isNew} onClick={() => found.refetch({ cancelRefetch: false })}>
          {t('clientDoctors.search', 'Chercher')}
        </Button>
        <Anchor component="button" type="button" onClick={() => setDialog('paste')}>
          {t('clientDoctors.paste', 'Coller depuis le serveur')}
        </Anchor>
        <Anchor component="button" type="button" onClick={() => setDialog('manual')}>
          {t('clientDoctors.manual', 'Saisir l’adresse')}
        </Anchor>
      </Group>
      {chosen && (
        <ServerPasswordPrompt
          doctor={chosen}
          address={chosen.address}
          onClose={() => choose(null)}
          onConnected={() => {
            // Resetting the state first is harmless: chosen in this closure keeps the doctor of
            // the render that made it.
            choose(null);
            onConnected(chosen.codePrestataire);
          }}
        />
      )}
      {dialog === 'paste' && <PasteFromServerModal onClose={() => setDialog(null)} />}
      {dialog === 'manual' && <ManualDoctorModal onClose={() => setDialog(null)} onSuccess={onConnected} />}
    </>
  );
}
