/*
 * Derives the shared types from the answer of 'get-practice-users'.
 */
import type { AnswerOf } from '../data/operations.ts';

export type PracticeUsers = AnswerOf<'get-practice-users'>;
export type PracticeDoctor = PracticeUsers['doctors'][0];
export type PracticePerson = PracticeUsers['people'][0];
