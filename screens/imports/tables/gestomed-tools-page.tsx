import { useTranslation } from 'react-i18next';
import { useInstallation } from '../../shell/context.ts';
import { ListPage } from '../../ui/layouts.tsx';
import { Empty } from '../../ui/states.tsx';
import { TableExplorer } from './table-explorer.tsx';

export function GestomedToolsPage() {
  const { t } = useTranslation();
  const { isClient } = useInstallation();
  return (
    <ListPage>
      {isClient ? (
        <Empty>
          {t('tableExplorer.onServer', 'Ces outils sont sur le serveur du cabinet, avec les données.')}
        </Empty>
      ) : (
        <TableExplorer format=".dbf" />
      )}
    </ListPage>
  );
}
