import { ActionIcon, Tooltip } from '@mantine/core';
import { IconBuildingBank } from '@tabler/icons-react';
import { lazy, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';

const Modal = lazy(async () => ({
  default: (await import('./reconciliation-modal.tsx')).BankReconciliationModal,
}));

/** Opens the bank reconciliation. Once opened it stays mounted, so that a statement survives a look at the history. */
export function BankButton() {
  const { t } = useTranslation();
  const [opened, setOpened] = useState<boolean>();
  const title = t('bankReconciliation.title', 'Rapprochement bancaire');
  return (
    <>
      <Tooltip label={title}>
        <ActionIcon variant="default" size="input-sm" aria-label={title} onClick={() => setOpened(true)}>
          <IconBuildingBank size={18} />
        </ActionIcon>
      </Tooltip>
      <Suspense>
        {opened !== undefined && <Modal opened={opened} onClose={() => setOpened(false)} />}
      </Suspense>
    </>
  );
}
