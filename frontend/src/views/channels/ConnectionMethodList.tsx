import { Button } from "../../components/Button";
import { NetworkIcon } from "../../components/NetworkIcon";
import { Card, CardRow } from "../../components/Page";
import { t } from "../../texts";
import css from "./channels.module.css";
import { type ConnectionMethod, describeEffort } from "./connectionMethods";

/** Services that can be connected, each with the effort that it takes. */
export const ConnectionMethodList = ({
  methods,
  onConnect,
}: {
  methods: readonly ConnectionMethod[];
  onConnect: (method: ConnectionMethod) => void;
}) => (
  <div className={css.methods}>
    {methods.map((method) => (
      <Card key={method.id}>
        <CardRow
          leading={<NetworkIcon name={method.platforms[0] ?? method.id} />}
          title={method.name}
          detail={describeEffort(method)}
        >
          <Button
            size="small"
            aria-label={t("Connect {0}", "Připojit {0}", method.name)}
            onPress={() => onConnect(method)}
          >
            {t("Connect", "Připojit")}
          </Button>
        </CardRow>
      </Card>
    ))}
  </div>
);
