// Keeps the text of one document after the other and answers what is asked of it.

import { answerCalls } from '../../../base/callThread.ts';
import { DocumentText } from './documentText.ts';

answerCalls(new DocumentText());
