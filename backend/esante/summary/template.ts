/*
 * Reads the blank form and the map of its fields from the resources folder, anew at each call.
 * Places without a page number are put on page 1.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { asArray, asObject, parseJson } from '#shared/json.ts';
import { readResource, resourcesFolder } from '../../core/files/resources.ts';

/** A place on the template, in points from the page's lower left corner. */
export interface FieldPlace {
  id: number;
  /** The first page is 1. */
  page: number;
  /**
   * Text is written into a T; the other two types get a cross.
   */
  type: 'T' | 'C' | 'R';
  rect: [x1: number, y1: number, x2: number, y2: number];
}

const FOLDER = 'esante';
export const TEMPLATE = 'resume-patient-adulte-05-2023-a.pdf';
export const FIELD_MAP = 'fields_pages_1to3_combined_v2.json';

export function readTemplate(): { pdf: Buffer; places: FieldPlace[] } {
  const map = parseJson(readResource(join(FOLDER, FIELD_MAP)));
  // The map may be a bare array or an object that holds it under fields.
  const places = Array.isArray(map) ? map : asArray(asObject(map).fields);
  return {
    pdf: readFileSync(join(resourcesFolder, FOLDER, TEMPLATE)),
    places: (places as FieldPlace[]).map((place) => ({ ...place, page: place.page ?? 1 })),
  };
}
