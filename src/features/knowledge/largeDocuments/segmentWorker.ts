// Cuts documents of any length while everything else goes on.

import { answerCalls } from '../callThread.ts';
import { segmentLargeDocuments } from './segments.ts';

answerCalls({ segmentLargeDocuments });
