import { ActionIcon, CloseButton, Title } from '@mantine/core';
import { useLocalStorage } from '@mantine/hooks';
import { type Icon, IconLayoutSidebarRight, IconWindowMaximize } from '@tabler/icons-react';
import { type ComponentProps, createContext, type ReactNode, use, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { Dialog, useDialogClose } from '../../ui/pages/dialog.tsx';
import classes from './preview.module.css';

interface Props {
  title: string;
  /** Under the title, such as the patient's name. */
  subtitle?: ReactNode;
  /** Buttons of the header, after those of the viewer. */
  actions?: ReactNode;
  footer?: ReactNode;
  onClose(): void;
  children: ReactNode;
}

const ActionsSlot = createContext<HTMLElement | null | undefined>(undefined);

/** Holds a `DocumentPreview` over the page, as a panel at the right or as a centred box. */
export function FilePreviewFrame({ title, subtitle, actions, footer, onClose, children }: Props) {
  const { t } = useTranslation();
  const [mode, setMode] = useLocalStorage<'panel' | 'modal'>({
    key: 'file-preview-mode',
    defaultValue: 'panel',
    getInitialValueInEffect: false,
  });
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const isPanel = mode === 'panel';
  return (
    <Dialog
      aria-label={title}
      onClose={onClose}
      // An incoming document guards its own fields, and a viewer has only a page's number and the like.
      isChanged={false}
      closeOnClickOutside
      withCloseButton={false}
      centered={false}
      padding={0}
      classNames={{ inner: isPanel ? classes.panel : classes.modal, body: classes.frame }}
    >
      <div className={classes.header}>
        <div className={classes.titles}>
          <Title order={2} title={title}>
            {title}
          </Title>
          {subtitle}
        </div>
        <span ref={setSlot} className={classes.actions} />
        {actions}
        <PreviewButton
          icon={isPanel ? IconWindowMaximize : IconLayoutSidebarRight}
          label={
            isPanel
              ? t('notificationsPage.switchToModalView', 'Afficher au centre')
              : t('notificationsPage.switchToPanelView', 'Afficher à droite')
          }
          onClick={() => setMode(isPanel ? 'modal' : 'panel')}
        />
        <CloseFrame />
      </div>
      <ActionsSlot value={slot}>{children}</ActionsSlot>
      {footer && <div className={classes.footer}>{footer}</div>}
    </Dialog>
  );
}

function CloseFrame() {
  const { t } = useTranslation();
  return <CloseButton size="lg" aria-label={t('ui.close', 'Fermer')} onClick={useDialogClose()} />;
}

/** A viewer's buttons. They go to the header of the frame, or stand above the document where there is no frame. */
export function ViewerActions({ children }: { children: ReactNode }) {
  const slot = use(ActionsSlot);
  if (slot === undefined) return <div className={classes.ownActions}>{children}</div>;
  return slot && createPortal(children, slot);
}

type ButtonProps = { icon: Icon; label: string; loading?: boolean; color?: string } & Pick<
  ComponentProps<'button'>,
  'onClick' | 'onContextMenu' | 'disabled'
>;

export const PreviewButton = ({ icon: Shape, label, ...button }: ButtonProps) => (
  <ActionIcon aria-label={label} title={label} {...button}>
    <Shape size={18} />
  </ActionIcon>
);
