// Whether a tool only reads, as far as its name tells: "list_issues" does. For tools of connectors and of other agents, of
// which nobody knows more. Names are in lower case.

const READ_VERB = /^(?:get|list|search|read|find|fetch|view|show|query|describe|lookup|count|check|inspect)(?![a-z])/;
/** Such as "find_and_replace" and "get_or_create". */
export const SECOND_VERB =
  /[-_](?:and|or|then)[-_](?:add|append|apply|archive|assign|book|cancel|clear|close|create|delete|disable|drop|edit|enable|execute|insert|install|invite|mark|merge|modify|move|order|pay|post|publish|push|remove|rename|replace|reply|reserve|reset|resolve|run|save|send|set|share|start|stop|submit|sync|update|upload|write)(?![a-z])/;

export const readVerbName = (name: string): boolean => READ_VERB.test(name) && !SECOND_VERB.test(name);
