/*
 * Shows the address by which an executor's program reaches this computer, the last connection, and
 * the ways to pass the address on. McpConnection decides from state alone whether there is a
 * failure to explain or an address to show. Address then fetches the full address, but only with
 * the permission for it, and offers copying, renewal, the extension, the command and, if asked
 * for, the tunnel. Both dialogs hang on one open state in Address. An absent executor is passed on
 * to the requests as it is.
 */
import { ActionIcon, Button, Code, Group, Menu, Stack, Text } from '@mantine/core';
import { IconCopy, IconDots, IconEye, IconEyeOff } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { relativeTime } from '../../tasks/board/times.ts';
import { useNow } from '../../tasks/data/now.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import type { McpState } from './mcp-state.tsx';
import { TunnelDialog, TunnelLine } from './tunnel-dialog.tsx';

interface Props {
  state: McpState;
  /** The main executor if absent. */
  executor?: string;
  /** Offers a tunnel, for a program that runs elsewhere. */
  withTunnel?: boolean;
}

/** How one executor's program connects to this computer, and when it last did. */
export function McpConnection({ state, executor, withTunnel }: Props) {
  const { t } = useTranslation();
  const now = useNow();
  const { failure, addressBase, lastSeenAt } = state;
  // The port is read from addressBase: ":4321" gives "4321", and the colon of a scheme doesn't
  // match because no digit follows it. With a failure Address isn't mounted, so the full address
  // isn't requested either. The last connection stays visible in both cases.
  return (
    <Stack gap="sm">
      {failure ? (
        <Text c="red">
          {failure === 'port-busy'
            ? t(
                'tasks.board.mcpPortBusy',
                'Un autre programme occupe le port {{port}}. Fermez-le, puis désactivez et réactivez la connexion.',
                {
                  port: /:(\d+)/.exec(addressBase)?.[1],
                },
              )
            : t(
                'tasks.board.mcpFailed',
                'La connexion n’a pas pu démarrer. Désactivez-la, puis réactivez-la.',
              )}
        </Text>
      ) : (
        <Address {...{ addressBase, executor, withTunnel }} />
      )}
      <Text size="sm">
        {t('tasks.board.mcpLast', 'Dernière connexion')}{' '}
        <Text span c="dimmed">
          {lastSeenAt ? relativeTime(lastSeenAt, now, t) : t('tasks.board.never', 'jamais')}
        </Text>
      </Text>
      {withTunnel && <TunnelLine tunnel={state.tunnel} />}
    </Stack>
  );
}

/** Whoever knows the address works as that executor, so it is covered until somebody wants to see it. */
function Address({
  addressBase,
  executor,
  withTunnel,
}: Pick<McpState, 'addressBase'> & Omit<Props, 'state'>) {
  const { t } = useTranslation();
  const isAllowed = usePermission('tasks.ai_instructions');
  // Without the permission the query stays disabled and data stays undefined. The hook is still
  // called, since React hooks may not depend on a condition.
  const { data } = useAnswer('get-mcp-address', { executor }, { enabled: isAllowed });
  const [isShown, setIsShown] = useState(false);
  // One value for both dialogs, so they can't be open together.
  const [open, setOpen] = useState<'command' | 'tunnel' | null>(null);
  const renew = useAction('renew-mcp-token', {
    done: t('tasks.board.aiRenewDone', 'L’adresse est nouvelle : donnez-la au programme d’IA.'),
  });
  // opened in the answer chooses the message: true says that the extension is opening, false asks
  // the user to open it from the folder.
  const save = useAction('save-mcp-extension', {
    onSuccess: ({ opened }) =>
      notifySuccess(
        opened
          ? t('tasks.board.aiClaudeExtensionOpened', 'L’extension s’ouvre dans le programme d’IA.')
          : t(
              'tasks.board.aiClaudeExtensionShown',
              'L’extension est dans ce dossier : ouvrez-la avec le programme d’IA.',
            ),
      ),
  });
  // This must come before the test for data: without the right no address is requested, and the
  // user would see nothing instead of the explanation.
  if (!isAllowed)
    return (
      <Text size="sm" c="dimmed">
        {t('tasks.board.mcpNoRight', 'Seules les personnes qui gèrent l’IA du cabinet voient l’adresse.')}
      </Text>
    );
  if (!data) return null;
  // If the clipboard refuses, the address is uncovered so that it can be copied by hand. The
  // command dialog uses the same function, and its text is already visible.
  const copy = (text: string) =>
    navigator.clipboard.writeText(text).then(
      () => notifySuccess(t('tasks.board.copied', 'Copié')),
      () => setIsShown(true),
    );
  // The request goes out only after a yes; otherwise the current address stays as it is.
  const renewAddress = async () => {
    const isSure = await confirm({
      title: t('tasks.board.aiRenewTitle', 'Changer l’adresse ?'),
      message: t('tasks.board.aiRenewText', 'Le programme qui se sert de l’adresse actuelle n’a plus accès.'),
      yes: t('tasks.board.aiRenewMenu', 'Changer l’adresse'),
    });
    if (isSure) renew.mutate({ executor });
  };
  // While covered, the address shows as addressBase and twelve dots, a fixed number that tells
  // nothing about the length of the rest. Copying works without uncovering it.
  return (
    <Group gap="xs">
      <Text size="sm">{t('tasks.board.mcpAddress', 'Adresse')}</Text>
      <Code style={{ overflowWrap: 'anywhere' }}>
        {isShown ? data.address : `${addressBase}${'•'.repeat(12)}`}
      </Code>
      <ActionIcon
        aria-label={isShown ? t('tasks.board.hideBtn', 'Masquer') : t('tasks.board.showBtn', 'Montrer')}
        onClick={() => setIsShown(!isShown)}
      >
        {isShown ? <IconEyeOff size={16} /> : <IconEye size={16} />}
      </ActionIcon>
      <Button
        size="compact-sm"
        variant="light"
        leftSection={<IconCopy size={14} />}
        onClick={() => copy(data.address)}
      >
        {t('tasks.board.copy', 'Copier')}
      </Button>
      <Menu position="bottom-end">
        <Menu.Target>
          <ActionIcon aria-label={t('executors.more', 'Autres façons de connecter')}>
            <IconDots size={18} />
          </ActionIcon>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item onClick={() => save.mutate({ executor })}>
            {t('tasks.board.aiClaudeExtensionMenu', 'Installer l’extension')}
          </Menu.Item>
          <Menu.Item onClick={() => setOpen('command')}>
            {t('tasks.board.aiCommandMenu', 'Ligne de commande')}
          </Menu.Item>
          <Menu.Item onClick={renewAddress}>{t('tasks.board.aiRenewMenu', 'Changer l’adresse')}</Menu.Item>
          {withTunnel && (
            <Menu.Item onClick={() => setOpen('tunnel')}>
              {t('tasks.board.tunnelMenu', 'Accès par tunnel')}
            </Menu.Item>
          )}
        </Menu.Dropdown>
      </Menu>
      {open === 'command' && (
        <CommandDialog command={data.command} onCopy={copy} onClose={() => setOpen(null)} />
      )}
      {open === 'tunnel' && <TunnelDialog executor={executor} onClose={() => setOpen(null)} />}
    </Group>
  );
}

function CommandDialog({
  command,
  onCopy,
  onClose,
}: {
  command: AnswerOf<'get-mcp-address'>['command'];
  onCopy(text: string): void;
  onClose(): void;
}) {
  const { t } = useTranslation();
  // The command is wrapped as an entry under mcpServers, the shape in which MCP clients keep their
  // configuration, and indented by 2 spaces. One string serves both display and copying, so they
  // can't differ.
  const text = JSON.stringify({ mcpServers: { vuzo: command } }, null, 2);
  return (
    <Dialog size="wide" title={t('tasks.board.aiCommandMenu', 'Ligne de commande')} onClose={onClose}>
      <Stack gap="md">
        <Code block>{text}</Code>
        <Button
          data-autofocus
          style={{ alignSelf: 'end' }}
          leftSection={<IconCopy size={16} />}
          onClick={() => onCopy(text)}
        >
          {t('tasks.board.copy', 'Copier')}
        </Button>
      </Stack>
    </Dialog>
  );
}
