/*
 * Runs what `testForEverybody` defines, here with 'light' as its argument.
 */
import { testForEverybody } from '../tests/everybody.ts';

testForEverybody('light');
