import { actingAttribute } from '../../bridge/agent-hands'

/** Whether an agent's click or key has brought this about. Only right while its event is being handled. */
export const isAgentActing = () => document.documentElement.hasAttribute(actingAttribute)
