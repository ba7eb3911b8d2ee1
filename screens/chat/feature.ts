/*
 * Declares the chat feature as data for the shell and renders nothing itself. It offers one page
 * under `/chat` and one under `/practice/chat`, gives a readable text to each refusal code listed,
 * and hooks into two extension points: an alert for an unattended chat and a pair of tabs in the
 * correspondence. The tabs point at the same two paths as the pages, so a changed path must be
 * changed in both places. Page and alert components come in through dynamic imports when their
 * `load` is called.
 */
import { IconMessageCircle } from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { correspondence } from '../mail/extension-points.ts';
import { alerts } from '../settings/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { useChatUnread, useHasChat, useHasPracticeChat, usePracticeChatUnread } from './scope.ts';

const title = text('navbarInit.chat', 'Messages des patients');

/**
 * The keys under `refusals` are codes, not free names: `OutgoingBubble` compares an error's code
 * with `chat_overtaken` to offer sending anyway. Renaming a code here alone would part it from its
 * text.
 */
export const chat = defineFeature({
  pages: [
    {
      path: '/chat',
      title,
      icon: IconMessageCircle,
      needs: 'chat.access',
      order: 63,
      // Both pages come from one module, so loading either brings in the code of both.
      load: async () => (await import('./chat-page.tsx')).DoctorChatPage,
    },
    {
      path: '/practice/chat',
      title,
      icon: IconMessageCircle,
      atStart: { hasData: true },
      order: 63,
      load: async () => (await import('./chat-page.tsx')).PracticeChatPage,
    },
  ],
  refusals: {
    chat_album_too_large: text(
      'chat.albumTooLarge',
      'Il y a trop de fichiers : envoyez-les en plusieurs fois.',
    ),
    chat_broadcast_refused: text('chat.broadcastSendError', 'Le message n’a pas pu être envoyé à tous.'),
    chat_empty: text('chat.empty', 'Écrivez d’abord un message.'),
    chat_file_incomplete: text('chat.fileDownloadError', 'Impossible d’ouvrir le fichier.'),
    chat_file_not_there_yet: text(
      'chat.fileStillUploading',
      'Ce fichier est encore en route. Réessayez dans un moment.',
    ),
    chat_file_too_large: text('chat.fileTooLarge', '{{name}} est trop lourd pour la messagerie.'),
    chat_file_unreadable: text('chat.fileUnreadable', 'Ce fichier ne peut pas être déchiffré.'),
    chat_no_patient_key: text(
      'chat.noPatientKey',
      'Ce patient ne peut pas recevoir de message : il n’utilise plus l’application.',
    ),
    chat_not_set_up: text(
      'chat.notSetUp',
      'L’agenda en ligne de ce médecin n’est pas activé sur cet ordinateur : activez-le pour écrire aux patients.',
    ),
    chat_other_patient: text(
      'chat.otherPatient',
      'Ce dossier n’est pas celui du patient de la conversation.',
    ),
    chat_overtaken: text('chat.overtaken', 'Le cabinet a écrit depuis : « {{text}} »'),
    chat_storage_unavailable: text(
      'chat.storageUnavailable',
      'Le service des fichiers ne répond pas. Réessayez plus tard.',
    ),
    chat_too_long: text('chat.broadcastTooLong', 'Ce texte est trop long.'),
    chat_too_many_broadcasts: text(
      'chat.broadcastRateLimit',
      'Vous avez déjà écrit à tous il y a peu. Réessayez plus tard.',
    ),
  },
  extensions: [
    alerts.add({
      order: 7,
      // An alert wants a number, the answer is a yes or no: `true` counts as 1. While the answer
      // is still loading `data` is undefined, which counts as 0, so nothing is announced too
      // early.
      useCount: () => Number(useAnswer('is-chat-unattended', {}).data === true),
      load: async () => (await import('./unattended-alert.tsx')).UnattendedChatAlert,
    }),
    correspondence.add({
      label: text('chat.tab', 'Patients'),
      doctor: { path: '/chat', useIsShown: useHasChat, useCount: useChatUnread },
      practice: { path: '/practice/chat', useIsShown: useHasPracticeChat, useCount: usePracticeChatUnread },
    }),
  ],
});
