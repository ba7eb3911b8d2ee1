import { z } from 'zod';
import { flag, listOf, oneOf, shortText, text } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { refuse } from '../core/refusal.ts';
import { isServiceSetUp } from '../network/services.ts';
import { remoteInputEvent } from './input-event.ts';
import { checklistOf, readPermissions, resetPermissions } from './permissions.ts';
import { type ConsentMode, getRemoteDesktopConfig, setRemoteDesktopConfig, supportCode } from './settings.ts';
import { disableRemoteSupport, enableRemoteSupport, support } from './support.ts';

const permissionKind = oneOf('screen', 'accessibility', 'microphone');

export const remoteSupportOperations = {
  'get-remote-support': operation('desktop', {
    needs: 'nothing',
    reads: ['remote-support', 'installation'],
    run: getStatus,
  }),
  /** Whoever needs help may not be able to sign in. Without a question before each session it takes a right: see below. */
  'save-remote-support': operation('desktop', {
    needs: 'nothing',
    input: { enabled: flag.optional(), consentMode: oneOf('ask').optional() },
    run: (change) => {
      const { enabled, consentMode } = { ...getRemoteDesktopConfig(), ...change };
      if (enabled && consentMode === 'full') refuse('support_full_control');
      return changeSettings(change);
    },
  }),
  'save-unattended-remote-support': operation('desktop', {
    needs: 'settings.access',
    input: { enabled: flag.optional(), consentMode: oneOf('full').optional() },
    run: changeSettings,
  }),
  'request-remote-support-permission': operation('desktop', {
    needs: 'nothing',
    input: { kind: permissionKind },
    run: ({ kind }) =>
      desktop()
        .input.requestPermission(kind)
        .catch((error) => console.error('[remote-desktop] request-permission failed', error.message)),
  }),
  'open-remote-support-settings': operation('desktop', {
    needs: 'nothing',
    input: { kind: oneOf('screen', 'accessibility') },
    run: ({ kind }) => desktop().shell.openSettings(kind),
  }),
  'reset-remote-support-permissions': operation('desktop', {
    needs: 'settings.access',
    run: resetPermissions,
  }),

  // The calls of a session's own page. No other window may make them.
  'get-support-request': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => {
      const { operatorLabel, consentMode } = support.sessionOf(window);
      return { operatorLabel, asks: consentMode === 'ask' };
    },
  }),
  'accept-support-request': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => support.sessionOf(window).answer(true),
  }),
  /** The user has refused, stopped, or closed what shows her the session. */
  'end-support-session': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => support.sessionOf(window).end(),
  }),
  'send-support-signal': operation('desktop', {
    needs: 'nothing',
    input: { t: oneOf('answer', 'ice'), payload: z.unknown() },
    run: (signal, { window }) => support.sessionOf(window).sendSignal(signal),
  }),
  'fail-support-session': operation('desktop', {
    needs: 'nothing',
    input: { reason: shortText },
    run: ({ reason }, { window }) => support.sessionOf(window).fail(reason),
  }),
  /** The operator's messages, as his console has sent them. What isn't known is left out. */
  'inject-support-input': operation('desktop', {
    needs: 'nothing',
    input: { events: listOf(remoteInputEvent.nullable().catch(null)) },
    run: ({ events }, { window }) =>
      support.sessionOf(window).receiveInput(events.filter((event) => event !== null)),
  }),
  'set-support-channel-open': operation('desktop', {
    needs: 'nothing',
    input: { channel: oneOf('input', 'clipboard') },
    run: ({ channel }, { window }) => {
      const session = support.sessionOf(window);
      if (channel === 'input') session.inputReady();
      else session.shareClipboard();
    },
  }),
  'write-support-clipboard': operation('desktop', {
    needs: 'nothing',
    input: { text: text() },
    run: ({ text }, { window }) => support.sessionOf(window).writeClipboard(text),
  }),
  'ask-support-elevation': operation('desktop', {
    needs: 'nothing',
    input: { locale: shortText.optional() },
    run: ({ locale }, { window }) => {
      const session = support.sessionOf(window);
      if (locale === undefined) session.requestElevation();
      else session.setElevationLanguage(locale);
    },
  }),
};

async function changeSettings(change: { enabled?: boolean; consentMode?: ConsentMode }): Promise<void> {
  const { enabled, consentMode } = change;
  if (consentMode) {
    // It would be the operator's own choice.
    if (support.hasSession) refuse('support_session_running');
    setRemoteDesktopConfig({ consentMode });
  }
  if (enabled) enableRemoteSupport();
  else if (enabled === false) await disableRemoteSupport();
}

async function getStatus() {
  const permissions = await readPermissions();
  return {
    isSetUp: isServiceSetUp('supportRelay'),
    supportCode: supportCode(),
    config: getRemoteDesktopConfig(),
    connectedToSignaling: support.isConnected,
    permissions,
    checklist: checklistOf(permissions, support.isConnected),
  };
}
