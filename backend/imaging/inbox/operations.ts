/*
 * Defines the calls for incoming images. With a token, a sender uploads a group or asks which
 * images needn't be sent again; users list, count, retry and delete the groups that failed. The
 * handlers check and reshape the input, then leave the work to the inbox functions for the doctor
 * of the call. An upload is one stream, which receiveGroup cuts into files by the sizes sent
 * along.
 */
import { z } from 'zod';
import { listOf, oneOf, shortText, whole } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { imageSources } from './arrival.ts';
import { deleteGroup, listFailedGroups, listKeysForWatcher, retryGroup } from './inbox.ts';
import { listNumberedPlaces } from './keys.ts';
import { receiveGroup } from './receive-upload.ts';

const needs = 'settings.access';
/** Other programs send it as JSON text. What isn't a list of texts counts as none. */
const paths = listOf(z.unknown())
  .catch([])
  .transform((list) => list.filter((path) => typeof path === 'string'));
const byGroup = { source: oneOf(...imageSources), name: shortText };

const folderSources = ['dbswin', 'sidexis'] as const;

export const inboxOperations = {
  /** What a folder watcher found. The upload is its files, one after the other. */
  'save-external-scan': operation('POST files/external-scan', {
    needs: 'token',
    upload: { maxBytes: 2 * 1024 ** 3, repeated: 'files' },
    refusals: { no_images: [400, { error: 'Missing type, groupKey or files' }] },
    input: {
      type: shortText.default(''),
      groupKey: shortText.default(''),
      originalPaths: paths,
      fileNames: listOf(shortText, 500).default([]),
      fileSizes: listOf(whole, 500).default([]),
    },
    async run({ type, groupKey, originalPaths, fileNames, fileSizes }, { doctor, upload }) {
      // The defaults above let a missing input arrive here as empty, so that it gets the no_images
      // answer.
      if (!type || !groupKey || !fileNames.length) refuse('no_images');
      // dicom is an image source but not a folder source, so it is refused here like an unknown
      // type.
      const source =
        folderSources.find((known) => known === type) ??
        refuse('invalid_input', { field: 'type', message: `unknown type ${type}` });
      // Names and sizes pair by position. A name without a size counts as 0 bytes: its file is
      // created empty and takes nothing from the stream.
      const files = fileNames.map((name, index) => ({ name, size: fileSizes[index] ?? 0 }));
      await receiveGroup(doctor, { source, groupKey, originalPaths, files }, upload);
      return { success: true };
    },
  }),

  'get-external-scan-keys': operation('GET files/external-scan/keys', {
    needs: 'token',
    run: (_, { doctor }) => ({
      ...Object.fromEntries(folderSources.map((source) => [source, listKeysForWatcher(doctor, source)])),
      dbswinPlaces: listNumberedPlaces(databaseOf(doctor)),
    }),
  }),

  'get-failed-images': operation('GET imaging/failed', {
    needs,
    reads: 'imaging-inbox',
    run: (_, { doctor }) => listFailedGroups(doctor),
  }),

  'count-failed-images': operation('GET imaging/failed/count', {
    needs: 'start-page',
    reads: 'imaging-inbox',
    run: (_, { doctor }) => listFailedGroups(doctor).length,
  }),

  'retry-failed-images': operation('POST imaging/failed/retry', {
    needs,
    input: byGroup,
    // A long study takes minutes. If it fails again, it is back in the list.
    run(group, { doctor }) {
      // Not awaited, so the answer goes out before the retry has ended and can't carry its result.
      void retryGroup(doctor, group);
    },
  }),

  'delete-failed-images': operation('POST imaging/failed/delete', {
    needs,
    input: byGroup,
    run: (group, { doctor }) => deleteGroup(doctor, group),
  }),
};
