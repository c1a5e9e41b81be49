/*
 * Turns a failure thrown by a cloud's client into a message that a person can act on. Each
 * provider has a list of rows, built from the config when a failure is mapped, so that region,
 * profile and project can stand in the advice. The mapping gathers the failure's text, its status
 * and whether the network was at fault, takes the first row that fits, and hands it on without the
 * fields that served the matching. Where no row fits, the text itself is the message, with the
 * provider's name in front if the provider is known.
 */
import { classifyNetworkError } from '../../base/networkErrors.ts';
import {
  type EnterpriseAdvice,
  type EnterpriseConfig,
  type EnterpriseProvider,
  isEnterpriseProvider,
} from '../common/enterpriseChannels.ts';
import { DEFAULT_BEDROCK_REGION } from './enterpriseModels.ts';

export interface MappedError extends EnterpriseAdvice {
  message: string;
}

/** Meant is the first row whose words stand in the failure's text, or that names another sign of it. */
interface Row extends MappedError {
  /**
   * Upper and lower case count, and parts of words match too: /rate/ is found in "Failed to
   * generate", but not in "Rate".
   */
  words: RegExp;
  /**
   * An HTTP status that is enough by itself, whatever the text says.
   */
  status?: number;
  unreachable?: true;
}

interface Provider {
  name: string;
  /**
   * A function, because the messages and commands quote the config of the request that failed.
   */
  failures(config: EnterpriseConfig): Row[];
}

const providers: Record<EnterpriseProvider, Provider> = {
  bedrock: {
    name: 'AWS Bedrock',
    // An empty region or profile counts as none, so a bedrockProfile of '' gives "aws sso login
    // --profile default".
    failures: ({ bedrockRegion, bedrockProfile }) => [
      {
        words: /ExpiredToken|expired/,
        message: 'AWS SSO session expired.',
        action: 'Run the command below in your terminal to re-authenticate:',
        copyCommand: `aws sso login --profile ${bedrockProfile || 'default'}`,
        retryable: true,
      },
      {
        words: /AccessDenied/,
        message: `Model access not enabled. Enable it in the AWS Bedrock console for region ${bedrockRegion || DEFAULT_BEDROCK_REGION}.`,
        action: 'Open the AWS Bedrock console and request model access.',
      },
      {
        words: /ValidationException|not found/,
        message: `Model not found in region ${bedrockRegion || DEFAULT_BEDROCK_REGION}. Check the model ID format.`,
        action: 'Bedrock model IDs look like: anthropic.claude-sonnet-4-20250514-v1:0',
      },
      {
        words: /UnrecognizedClient|InvalidSignature/,
        message: 'Invalid AWS credentials. Check your access key ID and secret.',
      },
      {
        words: /Throttling|TooManyRequests/,
        message: 'Rate limited by AWS Bedrock. Wait a moment and retry.',
        retryable: true,
      },
    ],
  },
  azure: {
    name: 'Azure OpenAI',
    // The rows with a status also catch refusals whose wording matches nothing here: "Resource
    // gone" with 404 still becomes the advice about the deployment.
    failures: () => [
      { words: /Unauthorized|invalid/, status: 401, message: 'Invalid API key for Azure OpenAI resource.' },
      {
        words: /DeploymentNotFound|not found/,
        status: 404,
        message: 'Deployment not found. Verify the deployment name in Azure portal.',
        action: 'Check Azure OpenAI Studio → Deployments for the correct name.',
      },
      {
        words: /TooManyRequests|rate/,
        status: 429,
        message: 'Azure OpenAI rate limit reached. Wait or increase quota.',
        retryable: true,
      },
      {
        words: /fetch failed|Cannot connect to API/,
        unreachable: true,
        message: 'Cannot reach Azure endpoint. Check the endpoint URL.',
        action: 'Ensure the URL looks like: https://your-resource.openai.azure.com',
      },
      {
        words: /content_filter|ContentFilter|content management policy/,
        message: 'Content was filtered by Azure content safety. Adjust safety settings if needed.',
      },
    ],
  },
  vertex: {
    name: 'Vertex AI',
    // The default keeps the word "undefined" out of the message and the command. This list has no
    // status fields; 403 and 404 are looked for in the text.
    failures: ({ vertexProject = '' }) => [
      {
        words: /UNAUTHENTICATED|Could not load the default credentials/,
        message: 'GCP credentials not found.',
        action: 'Run the command below in your terminal:',
        copyCommand: 'gcloud auth application-default login',
        retryable: true,
      },
      {
        words: /PERMISSION_DENIED|403/,
        message: 'Vertex AI API not enabled or insufficient permissions.',
        action: 'Enable the API in GCP Console.',
        copyCommand: `gcloud services enable aiplatform.googleapis.com --project=${vertexProject}`,
      },
      {
        words: /NOT_FOUND|404/,
        message: `Model not found in project ${vertexProject}.`,
        action: "Check the model ID and ensure it's available in your region.",
      },
      {
        words: /RESOURCE_EXHAUSTED|quota/,
        message: 'Vertex AI quota exceeded. Check your quota in GCP Console.',
        retryable: true,
      },
      { words: /INVALID_ARGUMENT/, message: 'Invalid Vertex AI API key or argument.' },
    ],
  },
};

export function mapEnterpriseError(provider: string, error: unknown, config: EnterpriseConfig): MappedError {
  // Anything can be thrown. Object() turns null and undefined into an empty object, so that taking
  // fields from them does not throw.
  const { message, code, status, statusCode, responseHeaders, data } = Object(error);
  // An empty message gives way to the code, and without either the thrown value itself becomes the
  // text: a thrown 'boom' stays "boom".
  const text = String(message || code || error);
  if (!isEnterpriseProvider(provider)) return { message: text };

  // The clients leave what Amazon and Google call the failure out of its message.
  const said = [text, responseHeaders?.['x-amzn-errortype'], data?.error?.status].join(' ');
  const { name, failures } = providers[provider];
  const { isNetworkError } = classifyNetworkError(error);
  // Order decides between rows: statusCode 401 with the message "rate" takes Azure's first row by
  // its status, though the words of the third would fit too. The check that row.status is set
  // matters, because a failure without a status would otherwise equal the undefined status of rows
  // that have none.
  const row = failures(config).find(
    (row) =>
      row.words.test(said) ||
      (row.status && row.status === (status ?? statusCode)) ||
      (row.unreachable && isNetworkError),
  );
  if (!row) return { message: `${name} error: ${text}` };
  // Callers spread the advice into their answers to the page, so the matching fields have to be
  // taken out here.
  const { words: _words, status: _status, unreachable: _unreachable, ...advice } = row;
  return advice;
}
