// What employees write at the end of a reply for the application, each on a line of its own: which connector or which skill
// they lack. In a finished reply a card stands for the connector.

export const connectorRequest = /\[\[[ \t]*connector-request[ \t]*[:：][ \t]*([\w.-]{1,64})[ \t]*\]\]/gi;
export const mcpCard = /\[\[[ \t]*mcp-card[ \t]*[:：][ \t]*([\w.-]{1,64})[ \t]*\]\]/gi;
export const skillRequest = /\[\[[ \t]*skill-request[ \t]*[:：][ \t]*([\w./-]{1,128})[ \t]*\]\]/gi;
