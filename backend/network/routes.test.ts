/*
 * Sends an input through a GET query and back: `_null=from&_null=to&name=null` must restore two
 * nulls and one text.
 */
import { parse } from 'node:querystring';
import { expect, test } from 'vitest';
import { inputOfQuery, requestOf } from './routes.ts';

test('null survives a GET, and stays apart from the text "null"', () => {
  const input = { from: null, to: null, name: 'null' };
  const { path } = requestOf({ route: 'GET invoices' }, input);
  expect(inputOfQuery(parse(path.split('?')[1]!))).toEqual(input);
});
