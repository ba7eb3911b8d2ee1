import { useTranslation } from 'react-i18next';
import { Empty } from '../ui/pages/states.tsx';

/** In place of what a workstation can't do, because it has no databases. */
export function OnServer() {
  const { t } = useTranslation();
  return (
    <Empty>
      {t(
        'imports.onServer',
        'L’import se fait sur le serveur du cabinet : l’ordinateur qui garde les données.',
      )}
    </Empty>
  );
}
