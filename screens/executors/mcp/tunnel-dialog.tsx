/*
 * Asks for the id and key of a tunnel, opens or closes it, and tells in one line how it is doing.
 * The dialog loads the tunnel for the given executor, or with none given, and hands it to the
 * fields, which hold only what was typed since the last save. The switch is the one control that
 * saves. The status line stands apart from the dialog and takes the tunnel part of an MCP state,
 * so it can be shown elsewhere too.
 */
import { PasswordInput, Stack, Switch, Text, TextInput } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import type { McpState } from './mcp-state.tsx';

/** Lets an AI program reach this computer from elsewhere, through the tunnel of its provider. */
export function TunnelDialog({ executor, onClose }: { executor?: string; onClose(): void }) {
  const { t } = useTranslation();
  const answer = useAnswer('get-mcp-tunnel', { executor });
  return (
    // The switch saves the fields, and the dialog stays open.
    <Dialog
      size="form"
      title={t('tasks.board.tunnelMenu', 'Accès par tunnel')}
      isChanged={false}
      onClose={onClose}
    >
      <Answered by={answer}>{(tunnel) => <TunnelFields {...{ tunnel, executor }} />}</Answered>
    </Dialog>
  );
}

function TunnelFields({ tunnel, executor }: { tunnel: AnswerOf<'get-mcp-tunnel'>; executor?: string }) {
  const { t } = useTranslation();
  // Null means untouched, so the stored id shows. An empty string means the user cleared the
  // field, and the ?? below keeps it empty instead of bringing the stored id back.
  const [typedId, setTypedId] = useState<string | null>(null);
  // Holds a new key only. A stored key appears just as its hint in the placeholder, and a blank
  // field is sent as undefined, not as an empty key.
  const [key, setKey] = useState('');
  const save = useAction('save-mcp-tunnel', {
    // Runs on success only: the id field falls back to the stored value and the key leaves the
    // state. After a failure both stay for another try.
    onSuccess() {
      setTypedId(null);
      setKey('');
    },
  });
  const tunnelId = typedId ?? tunnel.tunnelId;
  // A key hint stands for a stored key: an id with an empty key field can start if there is a
  // hint, but not if the hint is null. The switch asks for this only to open; an open tunnel can
  // be closed without it.
  const canStart = tunnelId.trim() !== '' && (key.trim() !== '' || tunnel.keyHint !== null);
  return (
    <Stack gap="md">
      <Text size="sm">
        {t(
          'executors.tunnelHint',
          'Pour un programme d’IA qui ne tourne pas sur cet ordinateur. Ce qu’il lit passe par le service du tunnel. L’identifiant et la clé viennent de ce service.',
        )}
      </Text>
      <TextInput
        autoFocus
        label={t('tasks.board.tunnelId', 'Identifiant du tunnel')}
        placeholder="tunnel_…"
        readOnly={tunnel.on}
        value={tunnelId}
        onChange={({ currentTarget }) => setTypedId(currentTarget.value)}
      />
      <PasswordInput
        label={t('tasks.board.tunnelKey', 'Clé du tunnel')}
        placeholder={tunnel.keyHint ?? 'sk-…'}
        readOnly={tunnel.on}
        value={key}
        onChange={({ currentTarget }) => setKey(currentTarget.value)}
      />
      <Switch
        label={t('tasks.board.tunnelOn', 'Tunnel ouvert')}
        checked={tunnel.on}
        disabled={save.isPending || (!tunnel.on && !canStart)}
        onChange={({ currentTarget }) =>
          save.mutate({ executor, tunnelId, key: key.trim() || undefined, on: currentTarget.checked })
        }
      />
      <TunnelLine tunnel={tunnel} />
    </Stack>
  );
}

/** How the tunnel does, while it is open. */
export function TunnelLine({ tunnel }: { tunnel: McpState['tunnel'] }) {
  const { t } = useTranslation();
  if (!tunnel.on || !tunnel.status) return null;
  return (
    <Text size="sm" c={tunnel.status === 'failed' ? 'red' : 'dimmed'}>
      {tunnelText(tunnel, t)}
    </Text>
  );
}

function tunnelText({ status, reason }: McpState['tunnel'], t: TFunction): string {
  if (status === 'connected') return t('executors.tunnel.connected', 'Le tunnel est ouvert.');
  if (status === 'download') return t('executors.tunnel.download', 'Le programme du tunnel se télécharge.');
  // Any status not named here reads as opening, so only a failure goes on to the reasons.
  if (status !== 'failed') return t('executors.tunnel.start', 'Le tunnel s’ouvre.');
  const reasons = {
    mcp: () => t('executors.tunnel.mcp', 'Activez d’abord la connexion des programmes d’IA.'),
    platform: () =>
      t('executors.tunnel.platform', 'Il n’y a pas de programme de tunnel pour cet ordinateur.'),
    download: () =>
      t(
        'executors.tunnel.noDownload',
        'Le programme du tunnel n’a pas pu être téléchargé. Vuzo essaie encore.',
      ),
    checksum: () =>
      t('executors.tunnel.checksum', 'Le programme téléchargé n’est pas le bon. Il n’est pas utilisé.'),
    key: () => t('executors.tunnel.key', 'Le service du tunnel refuse la clé. Saisissez-la de nouveau.'),
    stopped: () => t('executors.tunnel.stopped', 'Le programme du tunnel s’est arrêté. Vuzo le relance.'),
    waiting: () => t('executors.tunnel.waiting', 'Le service du tunnel ne répond pas encore.'),
  };
  // A failure without a reason reads as stopped. Each reason needs an entry above, since calling a
  // missing one would throw.
  return reasons[reason ?? 'stopped']();
}
