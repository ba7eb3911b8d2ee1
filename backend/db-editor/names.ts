import { Sql } from '../core/database.ts';

/** Quotes the name of any table or column, also one that somebody gave it in an SQL text. */
export const named = (name: string): Sql => new Sql(`"${name.replaceAll('"', '""')}"`, []);
