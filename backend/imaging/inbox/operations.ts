import { oneOf, shortText } from '../../core/fields.ts';
import { operation } from '../../core/operation.ts';
import { imageSources } from './arrival.ts';
import { deleteGroup, listFailedGroups, retryGroup } from './inbox.ts';

const needs = 'settings.access';
const byGroup = { source: oneOf(...imageSources), name: shortText };

export const inboxOperations = {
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
    run: (group, { doctor }) => retryGroup(doctor, group),
  }),

  'delete-failed-images': operation('POST imaging/failed/delete', {
    needs,
    input: byGroup,
    run: (group, { doctor }) => deleteGroup(doctor, group),
  }),
};
