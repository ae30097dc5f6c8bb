// Cuts documents of any length while everything else goes on.

import { answerCalls } from '../../../base/callThread.ts';
import { segmentLargeDocuments } from './segments.ts';

answerCalls({ segmentLargeDocuments });
