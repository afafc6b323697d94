export { AgentMessagesPane } from './agent-messages-pane.tsx'
