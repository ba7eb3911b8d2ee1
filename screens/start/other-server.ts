import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { Refusal } from '../data/bridge.ts';

/** Another computer than the doctor's server, with the same data or an old copy of them. */
export interface OtherServer {
  address: string;
  /** When somebody last added something there. */
  lastEntry: string | null;
}

export const otherServerOf = (error: unknown): OtherServer | undefined =>
  error instanceof Refusal ? (error.detail.other as OtherServer | undefined) : undefined;

/** A restored server has another password than the one that is known here. */
export const asksForPassword = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'invalid_token';

/** What somebody must know to choose between waiting and going on there. */
export function useOtherServerWords() {
  const { t } = useTranslation();
  return {
    goOn: t('connection.goOnThere', 'Continuer avec ce serveur'),
    explain: ({ lastEntry }: OtherServer) =>
      [
        t(
          'connection.otherComputer',
          'Le serveur du cabinet ne répond pas, mais un autre ordinateur a les données de ce médecin.',
        ),
        lastEntry &&
          t('connection.lastEntry', 'La dernière entrée y date du {{moment}}.', {
            moment: printedMoment(lastEntry),
          }),
        t(
          'connection.oldCopy',
          'Continuez avec lui si le cabinet a changé de serveur. Dans une ancienne copie, vos saisies manqueraient aux autres.',
        ),
      ]
        .filter(Boolean)
        .join(' '),
  };
}
