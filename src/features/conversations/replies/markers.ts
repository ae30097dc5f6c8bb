// The marker lines that models are asked to write: a request for a connector or a skill. Requests for connectors become
// cards that the window shows.

import { connectorRequest, mcpCard, skillRequest } from '../../../bridge/vocabulary/replyMarks.ts';
import { collapse } from './code.ts';

const connectorId = /^[\w.-]{1,64}$/;

/** Takes the marker out; a line that held nothing else goes with it. */
export function stripRequestMarker(text: string, marker: RegExp): string {
  const everywhere = new RegExp(marker.source, 'gi');
  if (text.search(everywhere) < 0) return text;
  const kept = text.split('\n').flatMap((line) => {
    const rest = line.replace(everywhere, '');
    if (rest === line) return [line];
    return rest.trim() === '' ? [] : [rest.trimEnd()];
  });
  return collapse(kept.join('\n')).trimEnd();
}

export const stripConnectorRequestMarkers = (text = ''): string => stripRequestMarker(text, connectorRequest);
export const stripSkillRequestMarkers = (text = ''): string => stripRequestMarker(text, skillRequest);
export const stripMcpCardMarkers = (text = ''): string => stripRequestMarker(text, mcpCard);

/** The skills that are asked for, each once. */
export const skillRequestsIn = (text = ''): readonly string[] => [
  ...new Set([...text.matchAll(skillRequest)].map(([, id = '']) => id)),
];

export interface ConnectorCards {
  readonly text: string;
  /** In order of first appearance. */
  readonly connectorIds: readonly string[];
}

/** One card for each requested connector that `resolveId` knows; other requests disappear. */
export function replaceConnectorRequestsWithCards(
  text = '',
  resolveId: (requested: string) => string | null | undefined,
): ConnectorCards {
  if (text.search(connectorRequest) < 0) return { text, connectorIds: [] };
  const connectorIds = new Set<string>();
  const lines = text.split('\n').flatMap((line) => {
    const requests = [...line.matchAll(connectorRequest)];
    if (requests.length === 0) return [line];
    const rest = line.replace(connectorRequest, '').trimEnd();
    const cards = requests.flatMap(([, requested = '']) => {
      const id = resolveId(requested);
      if (!id || !connectorId.test(id) || connectorIds.has(id)) return [];
      connectorIds.add(id);
      return ['', `[[mcp-card: ${id}]]`, ''];
    });
    return rest === '' ? cards : [rest, ...cards];
  });
  return { text: collapse(lines.join('\n')).trim(), connectorIds: [...connectorIds] };
}
