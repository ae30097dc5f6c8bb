// Keeps the passages of a graph and answers what is asked of them.

import { answerCalls } from '../../../base/callThread.ts';
import { Passages } from './passages.ts';

answerCalls(new Passages());
