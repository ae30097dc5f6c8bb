// The campus desk: its data sets with their columns, warning levels, and the kinds of papers and questions it writes.

import { optional, required } from './columns.ts';

/**
 * Each name here is also a key of CA_DATASET_ROLES; nothing in the types ties the two, so a new
 * set goes into both.
 */
export const CA_DATASETS = ['roster', 'grades', 'attendance'] as const;
/**
 * Only studentId is required in all three sets, so it can link their rows. An attendance sheet
 * needs no other column, whereas grades also need course and score.
 */
export const CA_DATASET_ROLES = {
  roster: [
    required('studentId'),
    required('name'),
    optional('className'),
    optional('college'),
    optional('major'),
    optional('counselor'),
    optional('counselorEmail'),
  ],
  grades: [
    required('studentId'),
    required('course'),
    required('score'),
    optional('credit'),
    optional('term'),
    optional('name'),
  ],
  attendance: [
    required('studentId'),
    optional('course'),
    optional('status'),
    optional('absent'),
    optional('total'),
    optional('date'),
    optional('name'),
  ],
} as const;

export const CA_LEVELS = ['red', 'orange', 'yellow'] as const;
export const CA_DIRECTIONS = ['plan', 'teach', 'research', 'gov', 'service'] as const;
export const CA_QUESTION_TYPES = ['single', 'multiple', 'judge', 'short'] as const;
export const CA_DOC_KINDS = ['notice', 'request', 'report', 'letter', 'minutes'] as const;
