/*
 * Runs what `testForEverybody` defines, here with 'dark' as its argument.
 */
import { testForEverybody } from '../tests/everybody.ts';

testForEverybody('dark');
