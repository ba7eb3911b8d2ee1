/*
 * Renders a split button: the wide part calls `onSend(true)`, and the chevron beside it opens a
 * menu whose one item calls `onSend(false)`. The chevron is disabled while the wide part is
 * loading.
 */
import { Button, type ButtonProps, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { RowMenu } from '../../ui/lists/row-menu.tsx';
import { useRefocus } from './refocus.ts';

interface Props extends ButtonProps {
  /** `saas` is false for the local program. */
  onSend(saas: boolean): void;
}

/** Acts through the deployed eConnector. Its menu offers the local program instead. */
export function SendButton({ onSend, ...button }: Props) {
  const { t } = useTranslation();
  // Copied out of `button`, not removed: the spread below still carries them. `variant` is passed
  // again after the spread so that its default applies to both halves.
  const { size, variant = 'default', color } = button;
  const ref = useRefocus(button.loading);
  return (
    <Button.Group>
      <Button ref={ref} {...button} variant={variant} flex={1} onClick={() => onSend(true)} />
      <RowMenu
        button={
          <Button
            {...{ size, variant, color }}
            px="xs"
            disabled={button.loading}
            aria-label={t('cnsMemoire.otherWay', 'Autre voie d’envoi')}
          >
            <IconChevronDown size={14} />
          </Button>
        }
      >
        <Menu.Item onClick={() => onSend(false)}>cnsConnector Desktop</Menu.Item>
      </RowMenu>
    </Button.Group>
  );
}
