/*
 * Registers or removes this program in the VDDS_MMI.INI file that DS-Win reads, and shows the
 * present state of that entry. A status query supplies the paths and flags, from which one
 * sentence and the allowed buttons are derived. Both actions share one set of callbacks, which
 * fetch the status again and report the result. Expected failures come back as answers with an
 * error code and are turned into a text here.
 */
import { Anchor, Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Section } from '../../ui/pages/section.tsx';

/** DS-Win can show a button that opens its patient here. This registers it on the computer. */
export function DswinButton() {
  const { t } = useTranslation();
  // A stale time of zero means the status is not reused as fresh when the section is opened again;
  // the INI file can change outside this page.
  const button = useAnswer('get-dswin-button', {}, { staleTime: 0 });
  const show = useAction('show-imaging-file');
  // Builds the callbacks for both actions; only the success sentence differs. The status is
  // fetched again after a failure as well, so the state shown follows the file and not the
  // hoped-for result.
  const tell = (done: string) => ({
    onSettled: () => void button.refetch(),
    onSuccess(result: AnswerOf<'register-dswin-button'>) {
      // A request that went through can still carry a refusal, so the result is checked before any
      // success is announced.
      if (!result.ok) return notifyError(new ExplainedError(explain(result)));
      const backup =
        result.backupPath &&
        t('imagingLink.dswinButton.backup', 'La version précédente est dans {{path}}.', {
          path: result.backupPath,
        });
      // Without a backup path the second sentence is dropped, and the notice is the first one
      // alone.
      notifySuccess([done, backup].filter(Boolean).join(' '));
    },
  });
  const register = useAction(
    'register-dswin-button',
    tell(
      t(
        'imagingLink.dswinButton.done',
        'Vendaliss est inscrit. Cochez-le maintenant dans DS-Win : Einstellungen → Sonstige Einstellungen → VDDS.',
      ),
    ),
  );
  const remove = useAction(
    'remove-dswin-button',
    tell(t('imagingLink.dswinButton.removed', 'Vendaliss a été retiré de VDDS_MMI.INI.')),
  );
  const unavailable = t('imagingLink.dswinButton.unavailable', 'Seulement dans Vuzo installé sous Windows.');
  // Used both for the state line and for a failed action, so a missing file is described in the
  // same words in either place.
  const missing = (path: string) =>
    t(
      'imagingLink.dswinButton.iniMissing',
      'VDDS_MMI.INI est introuvable ({{path}}) : lancez une fois Setupclient.exe de X:\\TDAMP\\DS sur ce poste.',
      { path },
    );
  // Maps the known error codes to instructions the user can follow. Any other code falls through
  // to the general text with the detail, which is empty if none was sent.
  function explain({ errorCode, detail = '' }: AnswerOf<'register-dswin-button'> & { ok: false }): string {
    if (errorCode === 'unsupported-platform') return unavailable;
    if (errorCode === 'vdds-ini-not-found') return missing(detail);
    if (errorCode === 'vdds-ini-write-failed')
      return t(
        'imagingLink.dswinButton.writeFailed',
        'Windows n’a pas permis de changer VDDS_MMI.INI. Lancez une fois Setupclient.exe de X:\\TDAMP\\DS sur ce poste (il donne à chaque utilisateur le droit d’écrire dans ce fichier), puis réessayez.',
      );
    return t('imagingLink.dswinButton.failed', 'VDDS_MMI.INI n’a pas pu être changé : {{detail}}', {
      detail,
    });
  }

  const status = button.data;
  // Nothing is shown until the status is there. This early return has to stay below all hooks, or
  // their number would change between renders.
  if (!status) return null;
  const { available, iniExists, iniPath, moduleExe, registeredExe, lastRequest } = status;
  // Letter case is ignored, as Windows paths don't depend on it: "C:\App\A.exe" and "c:\app\a.exe"
  // count as the same. With nothing registered the left side is undefined and the result is false.
  const isOurs = registeredExe?.toLowerCase() === moduleExe.toLowerCase();
  // Goes from the most basic obstacle to the finest: platform, file, entry, then path. The order
  // matters, because the later texts assume what the earlier tests have settled; an entry is only
  // judged when the file exists.
  const state = !available
    ? unavailable
    : !iniExists
      ? missing(iniPath)
      : !registeredExe
        ? t('imagingLink.dswinButton.notRegistered', 'Pas encore inscrit sur ce poste.')
        : isOurs
          ? t('imagingLink.dswinButton.registered', 'Inscrit : DS-Win lance {{exe}}', { exe: registeredExe })
          : t(
              'imagingLink.dswinButton.otherExe',
              'Inscrit avec un autre chemin : {{exe}}. Inscrivez-le à nouveau.',
              {
                exe: registeredExe,
              },
            );
  // Both actions change the same file, so each button is blocked while either runs. Registering is
  // also blocked once the path is ours, whereas removal is offered for an entry with another path
  // too.
  const isBusy = register.isPending || remove.isPending;
  return (
    <Section title={t('imagingLink.dswinButton.title', 'Bouton Vendaliss dans DS-Win')}>
      <Text c="dimmed">
        {t(
          'imagingLink.dswinButton.hint',
          'DS-Win peut montrer dans PatInfo un bouton Vendaliss qui ouvre ici son patient (interface VDDS-media). 1. Inscrivez Vendaliss dans VDDS_MMI.INI ci-dessous. 2. Dans DS-Win, sur ce poste : Einstellungen → Sonstige Einstellungen → VDDS → cochez « VDDS-Multimedia-Schnittstelle aktivieren » et « Vendaliss » dans la liste de gauche. Au clic, Vendaliss trouve le patient par son matricule, ou par son nom et sa date de naissance, et ouvre son dossier ; s’il n’est pas certain, il ouvre la recherche de patients.',
        )}
      </Text>
      <Text c={isOurs ? 'teal' : 'var(--mantine-color-orange-text)'} style={{ overflowWrap: 'anywhere' }}>
        {state}
      </Text>
      {status.error && <Text c="red">{status.error}</Text>}
      <Group gap="sm">
        <Button
          variant="default"
          loading={register.isPending}
          disabled={!available || !iniExists || isOurs || isBusy}
          onClick={() => register.mutate({})}
        >
          {t('imagingLink.dswinButton.register', 'Inscrire dans VDDS_MMI.INI')}
        </Button>
        {registeredExe && (
          <Button
            variant="default"
            color="red"
            disabled={!available || isBusy}
            onClick={() => remove.mutate({})}
          >
            {t('imagingLink.dswinButton.remove', 'Retirer')}
          </Button>
        )}
      </Group>
      {lastRequest && (
        <Text>
          {t(
            'imagingLink.dswinButton.lastRequest',
            'Dernier appel de DS-Win : {{time}}. Copie du fichier que DS-Win a envoyé : {{path}}',
            {
              time: printedMoment(lastRequest.receivedAt),
              path: lastRequest.copyPath,
            },
          )}{' '}
          <Anchor
            component="button"
            type="button"
            onClick={() => show.mutate({ path: lastRequest.copyPath })}
          >
            {t('imagingLink.openFolder', 'Ouvrir le dossier')}
          </Anchor>
        </Text>
      )}
    </Section>
  );
}
