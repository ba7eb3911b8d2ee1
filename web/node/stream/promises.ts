/*
 * Passes on the package's promise forms of finished and pipeline.
 */
import { promises } from 'readable-stream';

export const { finished, pipeline } = promises;
